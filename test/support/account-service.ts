import { hash, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import { parseJson } from '../../src/common/values.ts';
import { createPng, VIDEO_HEAD } from './media-service.ts';
import { startServer } from './site.ts';

export const PASSWORD = 'correct horse';
export const CREDIT_CODE = 'c'.repeat(32);
export const PLAN_CODE = 'p'.repeat(32);

/** A call of a text model costs one credit, a picture four. */
const CALL_QUOTA = 500;
const PICTURE_QUOTA = 2_000;
const PAGE_SIZE = 10;
const PLANS = [
  { id: 1, title: 'Starter', subtitle: 'For a few tasks a day', price_amount: 9, total_amount: 500_000 },
  { id: 2, title: 'Studio', subtitle: 'For pictures and long tasks', price_amount: 29, total_amount: 2_000_000 },
].map((plan) => ({ ...plan, currency: 'USD', duration_value: 30 }));

type Account = ReturnType<typeof createAccount>;
type Fields = Record<string, string>;

class Refusal extends Error {
  readonly status: number;
  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

function createAccount(username: string, password: string) {
  const usage: object[] = [];
  const redemptions: object[] = [];
  const subscriptions: { id: string; plan_id: number; amount_total: number; amount_used: number; end_time: number }[] =
    [];
  const profile = { display_name: username, signature: '' };
  return { id: randomUUID(), username, password, quota: 5_000, profile, usage, redemptions, subscriptions };
}

/** The account service of docs/account-service.md, with real balances. A test steers it through `state`. */
export async function startAccountService() {
  const accounts = new Map<string, Account>();
  const accessTokens = new Map<string, Account>();
  const refreshTokens = new Map<string, Account>();
  const browserCodes = new Map<string, { account: Account; challenge: string }>();
  const budgets = new Map<string, { task_id?: string; remaining: number }>();
  const codes = new Set([CREDIT_CODE, PLAN_CODE]);
  const state: {
    registration: string;
    budget: { reserved_quota: number; model_calls: number };
    models: { id: string; name: string; kind: string }[];
    renewalCount: number;
    isDown?: boolean;
    /** Pictures are answered when it settles. */
    painting?: Promise<unknown>;
    paintingCount: number;
    /** What becomes of every video that is ordered. One that fails is refunded. */
    filming: 'running' | 'succeeded' | 'failed';
    /** Takes the place of the text model. */
    answerModel?(body: string, response: ServerResponse): Promise<unknown>;
  } = {
    registration: 'open',
    budget: { reserved_quota: 10_000, model_calls: 20 },
    models: [
      { id: 'small', name: 'Orvel Quick', kind: 'text' },
      { id: 'large', name: 'Orvel Deep', kind: 'text' },
      { id: 'painter', name: 'Orvel Painter', kind: 'image' },
    ],
    renewalCount: 0,
    paintingCount: 0,
    filming: 'running',
  };

  const nowSeconds = () => Math.floor(Date.now() / 1000);
  const balanceOf = ({ quota, subscriptions }: Account) =>
    subscriptions.reduce((sum, one) => sum + one.amount_total - one.amount_used, quota);

  function add(username: string, password = PASSWORD): Account {
    if (accounts.has(username)) throw new Refusal(409, 'name_taken');
    const account = createAccount(username, password);
    accounts.set(username, account);
    return account;
  }

  function issue(account: Account | undefined) {
    if (!account) throw new Refusal(401, 'unauthorized');
    const tokens = { access_token: `access-${randomUUID()}`, refresh_token: `refresh-${randomUUID()}` };
    accessTokens.set(tokens.access_token, account);
    refreshTokens.set(tokens.refresh_token, account);
    return { ...tokens, user: { id: account.id, username: account.username } };
  }

  function charge(account: Account, quota: number, title?: string, task_id?: string) {
    if (balanceOf(account) < quota) throw new Refusal(402, 'orvel_credits_insufficient');
    const plan = account.subscriptions.find((one) => one.amount_total - one.amount_used >= quota);
    if (plan) plan.amount_used += quota;
    else account.quota -= quota;
    const source = plan ? 'plan' : 'wallet';
    account.usage.unshift({ id: randomUUID(), created_at: nowSeconds(), quota, title, task_id, source });
    return { quota, source };
  }

  function redeem(account: Account, code = ''): void {
    if (!codes.delete(code)) throw new Refusal(400, 'invalid_code');
    const plan = code === PLAN_CODE ? PLANS[0] : undefined;
    const quota = plan?.total_amount ?? 50_000;
    const end_time = nowSeconds() + 30 * 86_400;
    if (plan) account.subscriptions.push({ id: code, plan_id: plan.id, amount_total: quota, amount_used: 0, end_time });
    else account.quota += quota;
    account.redemptions.unshift({ id: randomUUID(), created_at: nowSeconds(), quota, title: plan?.title });
  }

  const open: Record<string, (body: Fields) => unknown> = {
    'GET /api/status': () => ({ registration: state.registration }),
    'POST /api/auth/register': ({ username = '', password }) => void add(username, password),
    'POST /api/auth/login'({ username = '', password, code, code_verifier = '' }) {
      if (code === undefined) return issue([accounts.get(username)].find((each) => each?.password === password));
      const given = browserCodes.get(code);
      browserCodes.delete(code);
      return issue(given?.challenge === hash('sha256', code_verifier, 'base64url') ? given.account : undefined);
    },
    'POST /api/auth/renew'({ refresh_token = '' }) {
      const account = refreshTokens.get(refresh_token);
      refreshTokens.delete(refresh_token);
      state.renewalCount += 1;
      return issue(account);
    },
  };

  const signed: Record<string, (account: Account, body: Fields, url: URL) => unknown> = {
    'POST /api/auth/logout'(account) {
      for (const tokens of [accessTokens, refreshTokens]) {
        for (const [token, owner] of tokens) if (owner === account) tokens.delete(token);
      }
    },
    'GET /api/profile': ({ profile }) => profile,
    'PUT /api/profile': ({ profile }, body) => Object.assign(profile, body),
    'GET /api/models': () => ({ items: state.models }),
    'GET /api/wallet': ({ quota, subscriptions }) => ({
      wallet_quota: quota,
      subscriptions: subscriptions.map((subscription) => ({ subscription })),
      plans: PLANS,
      redemption_enabled: true,
    }),
    'GET /api/usage'({ usage }, _, url) {
      const end = Number(url.searchParams.get('page')) * PAGE_SIZE;
      return { items: usage.slice(end - PAGE_SIZE, end), has_more: usage.length > end };
    },
    'GET /api/redemptions': ({ redemptions }) => ({ items: redemptions }),
    'POST /api/redemptions': (account, { code }) => redeem(account, code),
    'POST /api/admission'(account, { model }) {
      const walletQuota = balanceOf(account);
      const isKnown = state.models.some(({ id }) => id === model);
      const reason = isKnown ? (walletQuota > 0 ? 'ok' : 'INSUFFICIENT_FOR_ESTIMATE') : 'NO_MODEL_CONFIG';
      return { canStart: reason === 'ok', reason, walletQuota, estimatedQuota: CALL_QUOTA };
    },
    'POST /api/budgets'(_, { task_id }) {
      const id = randomUUID();
      budgets.set(id, { task_id, remaining: state.budget.reserved_quota });
      return { id, ...state.budget };
    },
    'DELETE /api/budgets/:id': (_, __, url) => void budgets.delete(url.pathname.split('/').at(-1) ?? ''),
    'POST /api/media/quotes'(account, { count }) {
      const quota = Number(count) * PICTURE_QUOTA;
      return { quota, affordable: balanceOf(account) >= quota };
    },
    'POST /v1/images/generations'(account, { model }) {
      const orvel_charge = charge(account, PICTURE_QUOTA, model);
      return { orvel_charge, data: [{ b64_json: createPng(640, 480).toString('base64') }] };
    },
    'POST /v1/contents/generations/tasks'(account, { model }) {
      const orvel_charge = charge(account, PICTURE_QUOTA, model);
      return { orvel_charge, id: `film-${account.usage.length}` };
    },
    'GET /v1/contents/generations/tasks/:id': () => ({
      status: state.filming,
      content: { video_url: `http://127.0.0.1:${server.port}/video` },
    }),
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const url = new URL(request.url ?? '', 'http://127.0.0.1');
    const text = await readText(request);
    const body: Fields = Object(parseJson(text));
    const call = `${request.method} ${url.pathname.replace(/(?<=(budgets|tasks)\/).+/, ':id')}`;
    const reply = (value: unknown) => response.end(JSON.stringify(value ?? {}));
    if (open[call]) return reply(open[call](body));
    if (url.pathname === '/video') return response.end(VIDEO_HEAD);
    const account = accessTokens.get(request.headers.authorization?.replace('Bearer ', '') ?? '');
    if (!account) throw new Refusal(401, 'unauthorized');
    if (call === 'POST /v1/images/generations') {
      state.paintingCount += 1;
      await state.painting;
    }
    if (signed[call]) return reply(signed[call](account, body, url));
    if (call !== 'POST /v1/responses') throw new Refusal(404, 'not_found');

    const budget = budgets.get(String(request.headers['x-orvel-budget']));
    if (!state.models.some(({ id }) => id === body.model)) throw new Refusal(404, 'model_unavailable');
    if (budget && budget.remaining < CALL_QUOTA) throw new Refusal(402, 'task_budget_exhausted');
    charge(account, CALL_QUOTA, body.model, budget?.task_id);
    if (budget) budget.remaining -= CALL_QUOTA;
    return state.answerModel?.(text, response) ?? reply({ output_text: `Answer of ${body.model}.` });
  }

  const server = await startServer((request, response) => {
    if (state.isDown) return void response.destroy();
    answer(request, response).catch((error: unknown) => {
      if (!(error instanceof Refusal)) throw error;
      response.writeHead(error.status).end(JSON.stringify({ error: { code: error.message } }));
    });
  });

  /** As the service's sign-in page does when the person is through. Gives the address to which it leads. */
  function signInOnPage(address: string, account: Account): string {
    const query = new URL(address).searchParams;
    const code = randomUUID();
    browserCodes.set(code, { account, challenge: query.get('code_challenge') ?? '' });
    return `${query.get('redirect_uri')}?code=${code}&state=${query.get('state')}`;
  }

  const origin = `http://127.0.0.1:${server.port}`;
  return { ...server, origin, state, accounts, accessTokens, refreshTokens, budgets, add, signInOnPage };
}
