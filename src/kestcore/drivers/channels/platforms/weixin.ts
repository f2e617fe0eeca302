import { randomBytes } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';
import { ApiError } from '../../../base/errors.ts';
import { untilAborted } from '../../../base/waiting.ts';
import { type IncomingMessage, type Platform, Refusal } from '../platform.ts';
import { readAddressSetting, requestJson } from './http.ts';

const POLL_TIMEOUT_MS = 90_000;
/** A poll is answered only when there is news, so one that is not refused within this time counts as accepted. */
const REFUSAL_TIME_MS = 2_000;
const LOGIN_PAUSE_MS = 500;
const MAX_LOGIN_CODES = 3;
/** Longer than WeChat takes a QR code, so it is WeChat that says when one is over, unless it can't be asked. */
const LOGIN_CODE_LIFE_MS = 8 * 60_000;
const LOST_CODE = ['expired', 'verify_code_blocked'];
const SESSION_EXPIRED = -14;
const [FROM_USER, FROM_BOT, FINISHED, TEXT_ITEM] = [1, 2, 2, 1];

const answerSchema = z.object({
  ret: z.number().optional(),
  errcode: z.number().optional(),
  errmsg: z.string().optional(),
  msgs: z.array(z.unknown()).nullish(),
  get_updates_buf: z.string().optional(),
});
/** WeChat itself turns speech into text, where it can. */
const itemSchema = z.object({
  text_item: z.object({ text: z.string().nullish() }).nullish(),
  voice_item: z.object({ text: z.string().nullish() }).nullish(),
});
const quoteSchema = z.object({ title: z.string().nullish(), message_item: itemSchema.nullish() });
const messageSchema = z.object({
  message_id: z.union([z.number(), z.string()]),
  seq: z.number().optional(),
  message_type: z.literal(FROM_USER),
  from_user_id: z.string(),
  group_id: z.literal('').optional(),
  context_token: z.string().optional(),
  item_list: z.array(itemSchema.extend({ ref_msg: quoteSchema.nullish() })).default([]),
});
const codeSchema = z.object({ qrcode: z.string(), qrcode_img_content: z.string() });
const progressSchema = z.object({
  status: z.string(),
  bot_token: z.string().optional(),
  ilink_bot_id: z.string().optional(),
  baseurl: z.string().optional(),
  redirect_host: z.string().optional(),
});

/** By account: the address that its login named. Windows neither get it nor send it back. */
const loginAddresses = new Map<string, string>();

export const platform: Platform = {
  async connect({ account_id = '', bot_token, base_url, cursor = '' }, link) {
    const address = loginAddresses.get(account_id) ?? base_url ?? getDefaultAddress();
    link.remember({ base_url: address });

    async function call(endpoint: string, body: object, timeoutMs?: number) {
      const headers = {
        authorizationtype: 'ilink_bot_token',
        authorization: `Bearer ${bot_token}`,
        'x-wechat-uin': btoa(String(randomBytes(4).readUInt32BE())),
      };
      const answer = await requestJson(`${address}/ilink/bot/${endpoint}`, answerSchema, {
        signal: link.signal,
        body,
        headers,
        timeoutMs,
      });
      const code = answer.errcode || answer.ret;
      // The next poll is told the same and ends the connection. An answer is sent again, and so waits for the next login.
      if (code === SESSION_EXPIRED && endpoint === 'getupdates')
        throw new Refusal('The WeChat session has expired. Log in again.');
      if (code) throw new Error(answer.errmsg || `WeChat answered with code ${code}`);
      return answer;
    }

    async function poll(): Promise<void> {
      const { msgs, get_updates_buf } = await call('getupdates', { get_updates_buf: cursor }, POLL_TIMEOUT_MS);
      for (const message of (msgs ?? []).flatMap((raw) => readMessage(raw) ?? [])) link.receive(message);
      if (!get_updates_buf || get_updates_buf === cursor) return;
      cursor = get_updates_buf;
      link.remember({ cursor });
    }
    async function keepPolling(): Promise<void> {
      while (!link.signal.aborted) await poll();
    }

    const first = poll();
    first.then(keepPolling).catch(link.lose);
    await Promise.race([first, delay(REFUSAL_TIME_MS)]);
    return {
      async send({ user, context }, text, client_id) {
        const item_list = [{ type: TEXT_ITEM, text_item: { text } }];
        const kind = { message_type: FROM_BOT, message_state: FINISHED };
        await call('sendmessage', {
          msg: { ...kind, client_id, to_user_id: user, context_token: context, item_list },
        });
        return undefined;
      },
    };
  },
};

/** By QR code: takes the number that the phone shows, and for which the login waits. */
const awaitedNumbers = new Map<string, (number: string) => void>();

export function enterNumber(qrcode: string, number: string): void {
  const take = awaitedNumbers.get(qrcode);
  if (!take) throw new ApiError('NOT_FOUND', 'This login is over');
  take(number);
}

async function awaitNumber(qrcode: string, signal: AbortSignal): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>();
  awaitedNumbers.set(qrcode, resolve);
  return await untilAborted(promise, signal).finally(() => awaitedNumbers.delete(qrcode));
}

/** Tells each step of a login by QR code, and resolves with its credentials. */
export async function logIn(tell: (step: 'qr' | 'scanned' | 'number', data: object) => void, signal: AbortSignal) {
  for (let codes = 0; codes < MAX_LOGIN_CODES; codes += 1) {
    let address = getDefaultAddress();
    const { qrcode, qrcode_img_content: qrcodeData } = await requestJson(
      `${address}/ilink/bot/get_bot_qrcode?bot_type=3`,
      codeSchema,
      { signal },
    );
    tell('qr', { qrcodeData });
    const endsAtMs = Date.now() + LOGIN_CODE_LIFE_MS;
    let number = '';
    for (let status = 'wait'; !LOST_CODE.includes(status); ) {
      await delay(LOGIN_PAUSE_MS, undefined, { signal });
      const query = new URLSearchParams({ qrcode, ...(number && { verify_code: number }) });
      const url = `${address}/ilink/bot/get_qrcode_status?${query}`;
      const asked = requestJson(url, progressSchema, { signal, timeoutMs: POLL_TIMEOUT_MS });
      const progress = await asked.catch((error: unknown) => {
        // A gateway gives up while the person looks for their phone.
        if (signal.aborted || error instanceof Refusal || Date.now() > endsAtMs) throw error;
        return undefined;
      });
      if (!progress) continue;
      if (progress.status === 'confirmed') return finishLogin(progress, address);
      if (progress.status === 'need_verifycode') {
        tell('number', { qrcode, isWrong: number !== '' });
        number = await awaitNumber(qrcode, signal);
      } else if (progress.status.startsWith('scaned')) {
        if (progress.status !== status) tell('scanned', {});
        number = '';
      }
      if (progress.redirect_host) address = `https://${progress.redirect_host}`;
      status = progress.status;
    }
  }
  throw new Error('The QR code has expired');
}

function finishLogin(
  { ilink_bot_id: accountId, bot_token: botToken, baseurl }: z.infer<typeof progressSchema>,
  address: string,
) {
  if (!accountId || !botToken) throw new Error('WeChat confirmed the login without an account');
  loginAddresses.set(accountId, baseurl?.replace(/\/+$/, '') || address);
  return { accountId, botToken };
}

function getDefaultAddress(): string {
  return readAddressSetting('weixin') ?? 'https://ilinkai.weixin.qq.com';
}

function readMessage(raw: unknown): IncomingMessage | undefined {
  const message = messageSchema.safeParse(raw).data;
  if (!message) return undefined;
  const { from_user_id: user, message_id, seq, item_list, context_token: context } = message;
  const text = item_list.flatMap((item) => readItem(item) ?? []).join('\n');
  const quotes = item_list.flatMap(({ ref_msg }) => readItem(ref_msg?.message_item) ?? ref_msg?.title ?? []);
  // Ids may be larger than a number can hold exactly.
  return {
    id: `${user}:${message_id}:${seq}`,
    userId: user,
    chatId: user,
    text,
    quoted: quotes.join('\n'),
    hasFiles: item_list.some((item) => readItem(item) === undefined),
    address: { user, context },
  };
}

function readItem(item: z.infer<typeof itemSchema> | null | undefined): string | undefined {
  return item?.text_item?.text ?? item?.voice_item?.text ?? undefined;
}
