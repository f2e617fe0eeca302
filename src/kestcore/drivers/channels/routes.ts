/*
 * Maps the HTTP API of the chat channels onto the channel service. Bodies are checked by zod
 * schemas, and handlers that need the service call load when a request comes, so building the list
 * loads nothing. The Weixin login goes straight to its platform module instead and answers with a
 * stream of server-sent events that stays open until the login ends.
 */
import type { ServerResponse } from 'node:http';
import { z } from 'zod';
import { errorMessage } from '../../../common/values.ts';
import { RawAnswer, type Route, route } from '../../base/http/route.ts';
import { PLATFORM_IDS } from './catalogue.ts';
import type { ChannelService } from './service.ts';

const SETTINGS = '/api/channel/settings/:platform';
/**
 * Two beats fit into a minute of silence, so a proxy with that limit sees traffic in time.
 */
const BEAT_MS = 25_000;

/**
 * Trimming comes before the length check, so a text of mere spaces is refused as empty.
 */
const text = z.string().trim().min(1);
const values = z.record(z.string(), z.string().trim());
const plugin_id = z.enum(PLATFORM_IDS);
const testBody = z.object({ plugin_id, token: z.string().trim().default(''), extra_config: values.default({}) });
/**
 * Credentials may be left out; enable then gets undefined, which is not the same as an empty
 * record.
 */
const enableBody = z.object({ plugin_id, config: z.object({ credentials: values.optional() }).default({}) });
const codeBody = z.object({ code: text });
const numberBody = z.object({ qrcode: text, number: text });

export function channelRoutes(load: () => Promise<ChannelService>): Route[] {
  return [
    route('GET', '/api/channel/plugins', {}, async () => (await load()).listPlugins()),
    route('POST', '/api/channel/plugins/test', { body: testBody }, async ({ body }) =>
      (await load()).test(body.plugin_id, body.token, body.extra_config),
    ),
    route('POST', '/api/channel/plugins/enable', { body: enableBody }, async ({ body }) =>
      (await load()).enable(body.plugin_id, body.config.credentials),
    ),
    route('POST', '/api/channel/plugins/disable', { body: z.object({ plugin_id: text }) }, async ({ body }) =>
      (await load()).disable(body.plugin_id),
    ),
    route(
      'GET',
      '/api/channel/weixin/login',
      {},
      ({ signal }) => new RawAnswer((response) => streamLogin(response, signal)),
    ),
    route('POST', '/api/channel/weixin/login/number', { body: numberBody }, async ({ body }) =>
      (await import('./platforms/weixin.ts')).enterNumber(body.qrcode, body.number),
    ),
    route('GET', SETTINGS, {}, async ({ params }) => (await load()).readSettings(params.platform)),
    route('PUT', `${SETTINGS}/assistant`, { body: z.object({ assistant_id: text }) }, async ({ params, body }) =>
      (await load()).changeSettings(params.platform, { assistant: body }),
    ),
    route(
      'PUT',
      `${SETTINGS}/default-model`,
      { body: z.object({ id: text, use_model: text }) },
      async ({ params, body }) => (await load()).changeSettings(params.platform, { default_model: body }),
    ),
    // Saved settings hold at once, so there is nothing left to bring in step.
    route('POST', '/api/channel/settings/sync', { body: z.object({ platform: text }) }, () => undefined),
    route('GET', '/api/channel/pairings', {}, async () => (await load()).pairing.list()),
    route('POST', '/api/channel/pairings/approve', { body: codeBody }, async ({ body }) =>
      (await load()).pairing.approve(body.code),
    ),
    route('POST', '/api/channel/pairings/reject', { body: codeBody }, async ({ body }) =>
      (await load()).pairing.reject(body.code),
    ),
    route('GET', '/api/channel/users', {}, async () => (await load()).listUsers()),
    route('POST', '/api/channel/users/revoke', { body: z.object({ user_id: text }) }, async ({ body }) =>
      (await load()).revoke(body.user_id),
    ),
    route('GET', '/api/channel/sessions', {}, async () => (await load()).listSessions()),
  ];
}

/**
 * Runs one login over an open response. The login reports its steps through tell, and its result
 * becomes the closing done event.
 */
async function streamLogin(response: ServerResponse, signal: AbortSignal): Promise<void> {
  // Loaded before the head is written, so a failing import does not leave a 200 behind it.
  const { logIn } = await import('./platforms/weixin.ts');
  // The last one tells nginx to pass on each event as it comes.
  const headers = { 'content-type': 'text/event-stream', 'cache-control': 'no-store', 'x-accel-buffering': 'no' };
  // From here on the status is fixed, so a failed login can be told only as an error event.
  response.writeHead(200, headers);
  // JSON escapes line breaks, so the data stays on one line and the blank line after it ends the
  // event.
  const tell = (event: string, data: object) =>
    void response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);
  // Proxies give up after a minute of silence, and people look for their phone.
  const beat = setInterval(() => response.write(':\n\n'), BEAT_MS);
  try {
    tell('done', await logIn(tell, signal));
  } catch (error) {
    // After an abort there is nobody left to tell.
    if (!signal.aborted) tell('error', { message: errorMessage(error) });
  } finally {
    // The beat has to stop before the response ends, or it would write to a finished stream.
    clearInterval(beat);
  }
  response.end();
}
