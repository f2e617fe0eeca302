/*
 * Answers what windows ask about the account and turns thrown errors into short codes. Sign-in,
 * sign-out and the look at the present state share one queue, whose first entry attaches the
 * backend. Calls that need the account's API go through `withApi`, which takes it from `signIns`
 * and drops the result if the sign-in has changed meanwhile. A sign-in by browser ends in the same
 * `signIn` as a typed one.
 */
import { z } from 'zod';
import type { AccountAnswer, Commerce, Credentials, SettingsRequest } from '../../../common/api/account.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { logFailure } from '../../base/log/failures.ts';
import { startBrowserSignIn } from './browser-sign-in.ts';
import { type AccountApi, type AccountClient, ServiceError } from './client.ts';
import { createRedeemer } from './redeem.ts';
import type { Backend, SignIns } from './sign-ins.ts';

/**
 * `open` refuses a page that is not listed before it builds an address or starts to wait for a
 * browser.
 */
const PAGES = ['reset', 'login', 'terms', 'privacy'];
const UNAVAILABLE = { success: false, code: 'unavailable' };

/** A paired browser sends some of these too. */
const commerceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['wallet', 'redemptions']) }),
  z.object({ kind: z.literal('usage'), page: z.number().int().min(1).default(1) }),
  z.object({ kind: z.literal('redeem'), input: z.object({ code: z.string().trim() }) }),
  z.object({ kind: z.literal('admission'), input: z.object({ model: z.string().optional(), capability: z.string() }) }),
]);

interface ServiceParts {
  /**
   * Undefined when there is no service to talk to; sign-in, registration and pages then answer
   * `unavailable`.
   */
  client: AccountClient | undefined;
  signIns: SignIns;
  backend: Backend;
  openExternal(address: string): Promise<unknown>;
  onBalanceChanged(): void;
  onSessionChanged(): void;
}

/** What windows ask of the account. No call fails: each answers `success`, and else a `code`. */
export function createAccountService({ client, signIns, backend, ...tell }: ServiceParts) {
  const inTurn = createSerialQueue();
  const redeem = createRedeemer();
  // Counts the sign-ins and sign-outs that are waiting or running.
  let changeCount = 0;
  let browserSignIn: Awaited<ReturnType<typeof startBrowserSignIn>> | undefined;
  // Queued before any call can come in. A failure is only logged, so the service still answers
  // afterwards.
  void inTurn(() => signIns.attach(backend)).catch(logFailure('[Orvel] Failed to open the account workspace:'));

  // The count goes up at once and not when the work's turn comes, so that a `signIn` right behind
  // it sees it. It goes down after a failure too, or no further sign-in would be let in.
  function change(work: () => Promise<void>): Promise<void> {
    changeCount += 1;
    return inTurn(work).finally(() => {
      changeCount -= 1;
    });
  }

  /** A sign-in outlasts a service that is away; the code then says so. */
  async function current() {
    // Either branch asks the service something, so its failure gives the code. With a user and no
    // connection the answer is `success: true` with `networkError`.
    const code = await inTurn(async () => {
      if (signIns.getUser()) await signIns.followModels();
      else await client?.getStatus();
    }).then(() => (client ? undefined : 'unavailable'), describeFailure);
    // The service may just have ended the session.
    const user = await inTurn(async () => signIns.getUser());
    return { success: user !== undefined, user, code };
  }

  async function signIn(proof: Parameters<AccountClient['signIn']>[0]) {
    // A second sign-in is turned away and not queued, as it would otherwise replace the one just
    // made.
    if (!client || changeCount > 0) return UNAVAILABLE;
    try {
      await change(() => signIns.signIn(backend, client, proof));
      return { success: true, user: signIns.getUser() };
    } catch (error) {
      return { success: false, code: describeRefusal(error) };
    }
  }

  async function register({ username, password }: Credentials): Promise<AccountAnswer> {
    if (!client) return UNAVAILABLE;
    const name = username.trim();
    // The name is measured after trimming, the password as typed, since spaces may belong to it.
    if (!hasLength(name, 1, 20) || !hasLength(password, 8, 128)) return { success: false, code: 'invalidCredentials' };
    // A failure becomes a string here, which the next line tells from a real status. A 429, for
    // example, gives `tooManyAttempts` and is then answered as `serverError`.
    const status = await client.getStatus().catch(describeFailure);
    if (typeof status === 'string') return { success: false, code: status === 'networkError' ? status : 'serverError' };
    if (status.registration === 'closed') return UNAVAILABLE;
    if (status.registration === 'browser') return { success: false, code: 'browserRequired' };
    // This creates the account without signing in, so it leaves the queue alone.
    return client.register({ username: name, password }).then(
      () => ({ success: true }),
      (error: unknown) => ({ success: false, code: describeRefusal(error) }),
    );
  }

  function logout(): Promise<AccountAnswer> {
    return change(() => signIns.signOut(backend)).then(
      () => ({ success: true }),
      (error: unknown) => ({ success: false, code: describeFailure(error) }),
    );
  }

  /** Our windows show no other site, so the service's pages open in the system's browser. */
  async function open(page: string): Promise<AccountAnswer> {
    if (!client || !PAGES.includes(page)) return UNAVAILABLE;
    try {
      // Only the login page needs a way back: it gets the query of a browser sign-in that is
      // already waiting when the page opens.
      await tell.openExternal(client.addressOf(page, page === 'login' ? await awaitBrowser() : undefined));
      // No code is given here, which sets an opened page apart from the refusals.
      return { success: false };
    } catch {
      // The backend's client has logged why.
      return { success: false, code: 'networkError' };
    }
  }

  async function awaitBrowser(): Promise<Record<string, string>> {
    // An earlier wait ends first, so a login page opened before no longer leads to a sign-in.
    await browserSignIn?.stop();
    // `signIn` answers failures and does not throw them, so the windows are told in either case
    // and the browser learns the outcome.
    browserSignIn = await startBrowserSignIn(async (proof) => {
      const { success } = await signIn(proof);
      tell.onSessionChanged();
      return success;
    });
    return browserSignIn.query;
  }

  async function withApi<Fields extends object>(work: (api: AccountApi) => Promise<Fields>) {
    const api = signIns.getApi();
    if (!api) return UNAVAILABLE;
    try {
      const fields = await work(api);
      // The account may have changed during the call. Each sign-in makes its own `api`, so
      // comparing the objects also catches a new sign-in by the same user.
      return signIns.getApi() === api ? { success: true, ...fields } : UNAVAILABLE;
    } catch (error) {
      return { success: false, code: describeFailure(error) };
    }
  }

  async function trade(api: AccountApi, params: unknown): Promise<Partial<Commerce>> {
    // Params that do not fit throw here, and `withApi` answers `operationFailed`.
    const request = commerceSchema.parse(params);
    switch (request.kind) {
      case 'wallet':
        return { wallet: await api.getWallet() };
      case 'usage':
        return { usage: await api.listUsage(request.page) };
      case 'redemptions':
        return { redemptions: await api.listRedemptions() };
      case 'admission':
        return { admission: await api.admit(request.input) };
      case 'redeem':
        // When only the answer was lost, the code has been redeemed all the same.
        await redeem(api, request.input.code).finally(tell.onBalanceChanged);
        return {};
    }
  }

  return {
    current,
    login: ({ username, password }: Credentials) => signIn({ username: username.trim(), password }),
    register,
    logout,
    open,
    commerce: (params: unknown) => withApi((api) => trade(api, params)),
    settings: (request: SettingsRequest) =>
      withApi(async (api) => ({
        profile: await (request.kind === 'saveProfile' ? api.saveProfile(request.input) : api.getProfile()),
      })),
  };
}

function hasLength(text: string, least: number, most: number): boolean {
  // Spreading counts code points, so an emoji that takes two UTF-16 units counts as one character.
  const { length } = [...text];
  return length >= least && length <= most;
}

function describeFailure(error: unknown): string {
  if (!(error instanceof ServiceError)) {
    // Only errors from outside the client are logged here; a `ServiceError` is told by its code
    // alone.
    console.error('[Orvel] An account operation failed:', error);
    return 'operationFailed';
  }
  // No status means that no answer came. This must precede the comparisons with numbers.
  if (error.status === undefined) return 'networkError';
  if (error.status === 401) return 'sessionExpired';
  if (error.status === 429) return 'tooManyAttempts';
  return error.code === 'active_plan_conflict' ? error.code : 'operationFailed';
}

/** Says why a sign-in or a registration was refused. */
function describeRefusal(error: unknown): string {
  // A lost connection or too many attempts say nothing about the credentials, so they keep their
  // general codes.
  if (!(error instanceof ServiceError) || error.status === undefined || error.status === 429) {
    return describeFailure(error);
  }
  if (error.code === 'browser_required') return 'browserRequired';
  // A 401 means wrong credentials here, where `describeFailure` would call it an expired session.
  return error.status >= 500 ? 'serverError' : 'invalidCredentials';
}
