/*
 * Turns calls to the account service into typed promises. `createAccountClient` makes a bare
 * `send`, which `createAsker` wraps with a timeout, a size limit and a schema check; `signedIn`
 * puts a second sender in between that adds the access token and renews it after a 401. The calls
 * of one `signedIn` share its `tokens` and `renewal`, so a renewal made for one serves the others.
 * Calls whose failure reaches a conversation also pass through `refuse`.
 */
import { z } from 'zod';
import type { AccountProfile, Credentials } from '../../../common/api/account.ts';
import { parseJson } from '../../../common/values.ts';
import { readBody } from '../../base/http/server.ts';
import { Refusal, type RelayedRequest, toRefusal } from '../model-gateway/upstream.ts';
import * as answers from './answers.ts';

const CALL_TIMEOUT_MS = 15_000;
/** For the calls on which a start or a sign-out waits. */
const SHORT_TIMEOUT_MS = 4_000;
/** A hundred times what the longest of its lists needs. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
/**
 * `URL` keeps the brackets around an IPv6 host, hence "[::1]".
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** Without a status, the service did not answer at all. */
export class ServiceError extends Error {
  readonly status: number | undefined;
  readonly code: string | undefined;

  constructor(status?: number, code?: string, options?: ErrorOptions) {
    super(
      status
        ? `The account service answered ${status} ${code ?? ''}`
        : // By which windows choose their words, when this ends up in one.
          'The account service did not answer (account_service_unavailable)',
      options,
    );
    this.status = status;
    this.code = code;
  }
}

interface Request {
  method: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer>;
  signal: AbortSignal;
}

type Send = (path: string, request: Request) => Promise<Response>;

export type AccountClient = ReturnType<typeof createAccountClient>;
export type AccountApi = ReturnType<AccountClient['signedIn']>;

/** Nothing for an address over which a password could be overheard. */
export function readAccountOrigin(address = ''): string | undefined {
  // `URL.parse` gives null instead of throwing, so a malformed address ends as undefined too.
  const url = URL.parse(address);
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  // Only scheme, host and port are kept: a path or query in the configured address is dropped.
  return isSafe ? url.origin : undefined;
}

/** The one module that knows the calls of the account service. They reject with `ServiceError`. */
export function createAccountClient(origin: string) {
  // A redirect would take the password or the token somewhere else.
  const send: Send = (path, request) =>
    fetch(origin + path, { ...request, redirect: 'error' }).catch((cause: unknown) => {
      throw new ServiceError(undefined, undefined, { cause });
    });
  const ask = createAsker(send);

  function signedIn(
    first: answers.Tokens,
    events: { onRenewed(tokens: answers.Tokens): Promise<void>; onExpired(): void },
  ) {
    let tokens = first;
    let renewal: Promise<void> | undefined;

    async function renew(): Promise<void> {
      try {
        // Goes through `ask`, not `call`: a 401 to the renewal itself must not start another
        // renewal.
        tokens = await ask('POST /api/auth/renew', answers.tokensSchema, { refresh_token: tokens.refresh_token });
      } catch (error) {
        // Only a 401 counts as the end of the sign-in. After a timeout or a 500 the old tokens
        // stay, and a later call can try again.
        if (error instanceof ServiceError && error.status === 401) events.onExpired();
        throw error;
      }
      // Part of the renewal, so waiting calls go on only after the new tokens were handed over. If
      // `onRenewed` rejects, they fail too, although `tokens` has already changed.
      await events.onRenewed(tokens);
    }

    // Sends, and after a 401 sends once more with whatever token is current by then. A second 401
    // goes back to the caller as it is.
    async function sendSigned(path: string, request: Request): Promise<Response> {
      const attempt = () =>
        send(path, { ...request, headers: { ...request.headers, authorization: `Bearer ${tokens.access_token}` } });
      // Tells later whether another call has renewed meanwhile. Say A and B both leave with token
      // 1 and get a 401: A renews, and if B's answer comes in after that, `tokens` is no longer
      // `used`, so B just retries with token 2.
      const used = tokens;
      const response = await attempt();
      if (response.status !== 401) return response;
      // Nobody will read this body, and leaving it open could hold the connection.
      await response.body?.cancel();
      // A refresh token works once, so calls that fail side by side share one renewal.
      if (tokens === used) {
        renewal ??= renew().finally(() => {
          renewal = undefined;
        });
        await renewal;
      }
      return attempt();
    }
    const call = createAsker(sendSigned);

    return {
      signOut: () => call('POST /api/auth/logout', z.unknown(), {}, SHORT_TIMEOUT_MS),
      getProfile: () => call('GET /api/profile', answers.profileSchema),
      saveProfile: ({ displayName, signature }: AccountProfile) =>
        call('PUT /api/profile', answers.profileSchema, { display_name: displayName, signature }),
      getWallet: () => call('GET /api/wallet', answers.walletSchema),
      listUsage: (page: number) => call(`GET /api/usage?page=${page}`, answers.recordsSchema),
      listRedemptions: async () => (await call('GET /api/redemptions', answers.recordsSchema)).items,
      redeem: (code: string) => call('POST /api/redemptions', z.unknown(), { code }),
      admit: (input: { model?: string; capability: string }) =>
        call('POST /api/admission', answers.admissionSchema, input),
      listModels: async () => (await call('GET /api/models', answers.modelsSchema, undefined, SHORT_TIMEOUT_MS)).items,
      quoteMedia: (order: { model: string; count: number; resolution?: string; duration?: number }) =>
        call('POST /api/media/quotes', answers.quoteSchema, order).catch(refuse),
      /** For an order that outlives the host, and the gateway with it. The call renews a token that has lapsed. */
      async findModelService() {
        await call('GET /api/profile', answers.profileSchema).catch(refuse);
        return { baseUrl: `${origin}/v1`, apiKey: tokens.access_token };
      },
      openBudget: ({ id, model }: { id: string; model: string }) =>
        call('POST /api/budgets', answers.budgetSchema, { task_id: id, model }).catch(refuse),
      async releaseBudget(id: string): Promise<void> {
        await call(`DELETE /api/budgets/${encodeURIComponent(id)}`, z.unknown(), undefined, SHORT_TIMEOUT_MS);
      },
      relay({ method, path, contentType, body, budgetId, signal }: RelayedRequest): Promise<Response> {
        const headers = {
          ...(contentType && { 'content-type': contentType }),
          ...(budgetId && { 'x-orvel-budget': budgetId }),
        };
        // Hands back the raw response, error statuses included, so only a failed send or renewal
        // gets to `refuse`. The caller's signal is the only limit here, since `createAsker` and
        // its timeout are not involved.
        return sendSigned(`/v1${path}`, { method, headers, body: body && new Uint8Array(body), signal }).catch(refuse);
      },
    };
  }

  return {
    origin,
    signedIn,
    getStatus: () => ask('GET /api/status', answers.statusSchema, undefined, SHORT_TIMEOUT_MS),
    register: (credentials: Credentials) => ask('POST /api/auth/register', z.unknown(), credentials),
    signIn: (proof: Credentials | { code: string; code_verifier: string }) =>
      ask('POST /api/auth/login', answers.signInSchema, proof),
    addressOf: (page: string, query?: Record<string, string>) =>
      `${origin}/${page}${query ? `?${new URLSearchParams(query)}` : ''}`,
  };
}

/**
 * Builds the function behind the JSON calls. `call` is the method and the path with one space
 * between, such as "GET /api/profile", so the path itself must hold no space.
 */
function createAsker(send: Send) {
  return async <Schema extends z.ZodType>(call: string, schema: Schema, body?: object, timeoutMs = CALL_TIMEOUT_MS) => {
    const [method = '', path = ''] = call.split(' ');
    const content = body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
    // One signal covers the first attempt, the retry after a renewal and the reading of the body.
    // The renewal in between has a timeout of its own.
    const response = await send(path, { method, ...content, signal: AbortSignal.timeout(timeoutMs) });
    const bytes = await readBody(response.body, MAX_ANSWER_BYTES).catch((cause: unknown) => {
      throw new ServiceError(undefined, undefined, { cause });
    });
    // The 502 is set here, not by the service. With a status, `refuse` treats the error as an
    // answer that was no use, not as silence.
    if (!bytes) throw new ServiceError(502, 'answer_too_large');
    const answer = parseJson(bytes.toString());
    // A failure body that does not fit `failureSchema` still gives an error with the status, only
    // without a code.
    if (!response.ok) throw new ServiceError(response.status, answers.failureSchema.safeParse(answer).data?.error.code);
    const parsed = schema.safeParse(answer);
    if (!parsed.success) throw new ServiceError(502, 'unreadable_answer', { cause: parsed.error });
    return parsed.data;
  };
}

/** For the calls whose failure ends up in a conversation. */
function refuse(error: unknown): never {
  // Three outcomes: the refusal that `toRefusal` finds, "task_budget_unavailable" for any other
  // status, and the error itself when it has no status, as after a timeout or an abort.
  const refusal = error instanceof ServiceError && error.status && toRefusal(error.status, error.code);
  throw refusal || (error instanceof ServiceError && error.status ? new Refusal('task_budget_unavailable') : error);
}
