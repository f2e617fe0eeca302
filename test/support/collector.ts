import { text } from 'node:stream/consumers';
import type { Event } from '@sentry/core';
import { startServer } from './site.ts';

/** Takes error reports in Sentry's envelopes. */
export async function startCollector() {
  const events: Event[] = [];
  const server = await startServer(async (request, response) => {
    const [, header = '{}', payload = ''] = (await text(request)).split('\n');
    if (JSON.parse(header).type === 'event') events.push(JSON.parse(payload));
    response.end('{}');
  });
  const env = { ORVEL_REZU_SENTRY_DSN: `http://key@127.0.0.1:${server.port}/1` };
  return { events, env, port: server.port, [Symbol.dispose]: server.stop };
}
