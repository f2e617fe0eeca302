import type { IncomingHttpHeaders } from 'node:http';
import type { AccountUser } from '../../../common/api/account.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { trustPeer } from '../../../common/bridge/endpoints.ts';
import {
  BOOTSTRAP_SECRET_HEADER,
  CSRF_COOKIE,
  CSRF_HEADER,
  EXTERNAL_SESSIONS_PATH,
  type ExternalSession,
} from '../../../common/managed-account.ts';
import { omit } from '../../base/http/backend-proxy.ts';
import { logFailure } from '../../base/log/failures.ts';

const RENEWAL_LEAD_MS = 120_000;
const LOOK_INTERVAL_MS = 30_000;
const REFUSED_PATH = /^\/api\/(auth\/|ws-token$)/;

/** The account edition's filter of what windows send to the backend. */
export interface AccountTransport {
  refuses(path: string): boolean;
  /** Renews a session that has lapsed. Never rejects. */
  prepare(): Promise<void>;
  toBackendHeaders(headers: IncomingHttpHeaders): IncomingHttpHeaders;
}

/** The signed-in account's session at the backend. It lasts ten minutes, and is renewed before they are over. */
export class CoreAccountSession {
  readonly #bootstrapSecret: string;
  #user: AccountUser | undefined;
  #session: ExternalSession | undefined;
  #generation = 0;
  #renewal: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(bootstrapSecret: string) {
    this.#bootstrapSecret = bootstrapSecret;
  }

  async open(user: AccountUser): Promise<void> {
    this.clear();
    this.#user = user;
    this.#timer = setInterval(() => void this.keepFresh(), LOOK_INTERVAL_MS).unref();
    await this.#renew();
  }

  clear(): void {
    clearInterval(this.#timer);
    this.#generation += 1;
    this.#user = undefined;
    this.#session = undefined;
  }

  /** Waits only when the session has lapsed already, as it has after the machine's sleep. Never rejects. */
  async keepFresh(): Promise<void> {
    const remainingMs = (this.#session?.expires_at_ms ?? 0) - Date.now();
    if (!this.#user || remainingMs > RENEWAL_LEAD_MS) return;
    this.#renewal ??= this.#renew()
      .catch(logFailure('[Orvel] Failed to renew the backend session:'))
      .finally(() => {
        this.#renewal = undefined;
      });
    if (remainingMs < LOOK_INTERVAL_MS) await this.#renewal;
  }

  headers(): Record<string, string> {
    if (!this.#session || this.#session.expires_at_ms <= Date.now()) return {};
    const { access_token, csrf_token } = this.#session;
    return {
      Authorization: `Bearer ${access_token}`,
      Cookie: `${CSRF_COOKIE}=${csrf_token}`,
      [CSRF_HEADER]: csrf_token,
    };
  }

  /** Changes with every sign-in and sign-out. */
  remoteIdentity(): string | undefined {
    return this.#user && 'Authorization' in this.headers() ? `${this.#generation}:${this.#user.id}` : undefined;
  }

  async #renew(): Promise<void> {
    const generation = this.#generation;
    const headers = { [BOOTSTRAP_SECRET_HEADER]: this.#bootstrapSecret };
    const answer = await httpRequest('POST', EXTERNAL_SESSIONS_PATH, this.#user, { headers });
    if (generation === this.#generation) this.#session = trustPeer<ExternalSession>(answer);
  }
}

/** For the windows' gateway: a window never sees the session, and can neither bring nor open one. */
export function installCoreAccountTransport(session: CoreAccountSession): AccountTransport {
  return {
    refuses: (path) => REFUSED_PATH.test(path.replace(/%([0-7][0-9a-f])/gi, decodeURIComponent)),
    prepare: () => session.keepFresh(),
    toBackendHeaders: (headers) => ({
      ...omit(headers, ['authorization', 'cookie', CSRF_HEADER]),
      ...session.headers(),
    }),
  };
}
