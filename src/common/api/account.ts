import type { OpenParams } from '../backend-client/descriptors.ts';
import { bridge } from '../bridge/bridge.ts';

const { buildProvider, buildEmitter } = bridge;

type AccountAnswer<Fields = unknown> = { success: boolean; code?: string } & Partial<Fields>;
type Credentials = { username: string; password: string };

interface AccountSession {
  user: { id: string; username: string };
  /** The account edition is on. */
  commercial: boolean;
}

export type CommerceRequest =
  | { kind: 'admission'; input: { model?: string; capability: 'text' } }
  | { kind: 'wallet' | 'redemptions' }
  | { kind: 'usage'; page: number };

/** The account counts in quota units; people are shown credits. */
export const QUOTA_PER_CREDIT = 500;

/** Whether the account lets a model start a call. Amounts are in quota units. */
export interface CreditAdmission {
  canStart: boolean;
  reason?: string;
  walletQuota?: number;
  minStartQuota?: number;
  estimatedQuota?: number;
}

/** Each request fills the field of its kind. */
interface Commerce {
  admission: CreditAdmission;
  wallet: Record<string, unknown>;
  usage: { items: unknown[] };
  redemptions: unknown[];
}

export const rezuAccount = {
  balanceChanged: buildEmitter('rezu-account.balance-changed'),
  commerce: buildProvider<AccountAnswer<Commerce>, CommerceRequest>('rezu-account.commerce'),
  settings: buildProvider<
    AccountAnswer<{ profile: { displayName: string; signature: string }; notificationWarning: unknown }>,
    OpenParams
  >('rezu-account.settings'),
  current: buildProvider<AccountAnswer<AccountSession>>('rezu-account.current'),
  login: buildProvider<AccountAnswer<AccountSession>, Credentials>('rezu-account.login'),
  register: buildProvider<AccountAnswer, Credentials>('rezu-account.register'),
  /** With `local` the window keeps the person signed in. */
  logout: buildProvider<{ local?: boolean }>('rezu-account.logout'),
  open: buildProvider<AccountAnswer<Pick<AccountSession, 'user'>>, { page: string }>('rezu-account.open'),
};
