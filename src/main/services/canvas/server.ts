/*
 * Answers HTTP calls on the loopback address, either with files of the page or with canvas data
 * from the store. A request must first carry the token in its path; then `api/canvases` leads to
 * `answerCall`, and other paths lead to the page's files. `answerCall` returns a status number, a
 * Buffer or an object, and `send` turns that into the response.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { z } from 'zod';
import { parseJson } from '../../../common/values.ts';
import { createPageFiles } from '../../base/http/page-files.ts';
import { createToken, isSameToken, readBody, startLoopbackServer } from '../../base/http/server.ts';
import { CANVAS_ID, type CanvasStore, MAX_NAME_LENGTH } from './store.ts';

const MAX_BODY_BYTES = 100 * 1024 * 1024;
/** The drawing library knows addresses outside, such as a second source of its fonts. */
const CONTENT_POLICY =
  "default-src 'self' data: blob:; script-src 'self' 'wasm-unsafe-eval'; style-src 'self' 'unsafe-inline'";

/**
 * A missing scene becomes null, so that there is always JSON to write for it.
 */
const changeSchema = z.object({ name: z.string().max(MAX_NAME_LENGTH), scene: z.unknown().default(null) });

/** Serves the canvas page and its data. The token leads the path, so that every relative address carries it. */
export async function startCanvasServer(pageFolder: string, store: CanvasStore) {
  const token = createToken();
  const servePageFile = createPageFiles(pageFolder);
  const server = await startLoopbackServer('[Canvas]', async (request, response) => {
    // "/TOKEN/api/canvases/abc/source?x=1" gives the token and then "api", "canvases", "abc" and
    // "source".
    const [, offered, ...segments] = (request.url ?? '').replace(/\?.*/s, '').split('/');
    if (!isSameToken(offered, token)) return response.writeHead(401).end();
    // The token is part of the address, and a referrer would carry it along.
    response.setHeader('content-security-policy', CONTENT_POLICY).setHeader('referrer-policy', 'no-referrer');
    const [area, collection, id, part] = segments;
    if (area !== 'api' || collection !== 'canvases') {
      return servePageFile(`/${segments.join('/')}`, request, response);
    }
    return send(response, await answerCall(store, request, id, part));
  });
  return { url: `${server.origin}/${token}/`, stop: server.stop };
}

/** A number is a status without a body. */
async function answerCall(store: CanvasStore, request: IncomingMessage, id = '', part = ''): Promise<number | object> {
  const body = await readBody(request, MAX_BODY_BYTES);
  if (!body) return 413;
  // A function, because the body of `PUT /result` is raw bytes and must not be parsed. It gives
  // undefined if the body does not fit the schema.
  const readChange = () => changeSchema.safeParse(parseJson(body.toString())).data;

  if (id === '') {
    if (request.method === 'GET') return store.listOwn();
    const change = readChange();
    // The new canvas has no `sourceMime`, so `listOwn` includes it. A scene sent along is not
    // stored.
    return request.method === 'POST' && change ? store.create({ id: randomUUID(), name: change.name }) : 400;
  }
  // The id becomes a folder name, so the pattern is tested before the disk is touched: ".." ends
  // as 404.
  const summary = CANVAS_ID.test(id) ? await store.find(id) : undefined;
  if (!summary) return 404;
  switch (`${request.method} /${part}`) {
    case 'GET /':
      return store.read(summary);
    case 'PUT /': {
      const change = readChange();
      // Only name and scene come from the page. The schema drops other keys, so id, `sourceMime`
      // and `isOwn` stay as stored.
      return change ? store.save({ ...summary, ...change }).then(() => 204) : 400;
    }
    case 'DELETE /':
      return store.remove(id).then(() => 204);
    case 'GET /source':
      return (await store.readBytes(id, 'source')) ?? 404;
    case 'PUT /result':
      return store.setResult(id, body).then(() => 204);
    case 'DELETE /result':
      return store.setResult(id).then(() => 204);
    default:
      return 404;
  }
}

function send(response: ServerResponse, answer: number | object): void {
  response.setHeader('cache-control', 'no-store').setHeader('x-content-type-options', 'nosniff');
  // Numbers and Buffers are sorted out before JSON, since a Buffer is an object too and would be
  // written as a list of numbers.
  if (typeof answer === 'number') response.writeHead(answer).end();
  else if (Buffer.isBuffer(answer)) response.writeHead(200, { 'content-type': 'application/octet-stream' }).end(answer);
  else response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
}
