import { bridge } from '../bridge/bridge.ts';

const { buildProvider, buildEmitter } = bridge;

export type AccountAnswer<Fields = unknown> = { success: boolean; code?: string } & Partial<Fields>;
export type Credentials = { username: string; password: string };

export interface AccountUser {
  id: string;
  username: string;
}

export interface AccountProfile {
  displayName: string;
  signature: string;
}

export type SettingsRequest = { kind: 'profile' } | { kind: 'saveProfile'; input: AccountProfile };

interface AccountSignIn {
  user: AccountUser;
  /** The account edition is on. */
  commercial: boolean;
}

export type CommerceRequest =
  | { kind: 'admission'; input: { model?: string; capability: 'text' } }
  | { kind: 'wallet' | 'redemptions' }
  | { kind: 'usage'; page: number }
  | { kind: 'redeem'; input: { code: string } };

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

export interface Plan {
  id: string;
  title: string;
  subtitle: string;
  price_amount: number;
  currency: string;
  total_amount: number;
  /** Days. */
  duration_value: number;
}

export interface WalletSummary {
  quota_per_credit: number;
  /** What was purchased. */
  wallet_quota: number;
  subscriptions: {
    /** `end_time` is in seconds. */
    subscription: { id: string; plan_id: string; amount_total: number; amount_used: number; end_time: number };
    plan?: Plan;
  }[];
  plans: Plan[];
  redemption_enabled: boolean;
  online_payment_enabled: boolean;
}

/** A charge or a redeemed code. `created_at` is in seconds. */
export interface CreditRecord {
  id: string;
  created_at: number;
  quota: number;
  /** The model, or the plan. */
  title?: string;
  task_id?: string;
  /** Which balance has paid. */
  source?: 'plan' | 'wallet';
  state?: 'settled' | 'reserved' | 'refunded';
}

/** Each request fills the field of its kind. */
export interface Commerce {
  admission: CreditAdmission;
  wallet: WalletSummary;
  usage: { items: CreditRecord[]; has_more: boolean };
  redemptions: CreditRecord[];
}

export const rezuAccount = {
  balanceChanged: buildEmitter('rezu-account.balance-changed'),
  /** Somebody was signed in or out without the window's asking. */
  sessionChanged: buildEmitter('rezu-account.session-changed'),
  commerce: buildProvider<AccountAnswer<Commerce>, CommerceRequest>('rezu-account.commerce'),
  settings: buildProvider<AccountAnswer<{ profile: AccountProfile }>, SettingsRequest>('rezu-account.settings'),
  current: buildProvider<AccountAnswer<AccountSignIn>>('rezu-account.current'),
  login: buildProvider<AccountAnswer<AccountSignIn>, Credentials>('rezu-account.login'),
  register: buildProvider<AccountAnswer, Credentials>('rezu-account.register'),
  /** With `local` the window keeps the person signed in. */
  logout: buildProvider<AccountAnswer<{ local: boolean }>>('rezu-account.logout'),
  open: buildProvider<AccountAnswer<Pick<AccountSignIn, 'user'>>, { page: string }>('rezu-account.open'),
};
