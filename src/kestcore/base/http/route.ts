import type { IncomingMessage, ServerResponse } from 'node:http';
import type { WebSocket } from 'ws';
import type { z } from 'zod';
import type { DesktopCaller } from '../../../common/backend-protocol.ts';
import { parseInput } from '../validation.ts';
import { readJsonBody, readQuery } from './input.ts';

const WORTH_PACKING_BYTES = 64 * 1024;

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** Who asks: the desktop application, a signed-in browser, or nobody we know. */
export type Caller = DesktopCaller | 'browser' | 'anonymous';

/**
 * Who may ask: "user" is anyone but an anonymous caller, "desktop" only the host and its windows. With "token" the
 * route checks a token of its own, and neither the secret nor a session counts.
 */
export type Access = 'public' | 'token' | 'user' | 'desktop';

export interface RouteContext {
  caller: Caller;
  /** Aborted when the caller goes away before the answer is complete. */
  signal: AbortSignal;
  /** For headers, and for the body of a route that declares no `body` schema and reads the stream itself. */
  request: IncomingMessage;
}

export interface Route {
  method: Method;
  /** Segments starting with ":" take any one segment. Fixed segments win over them, whatever the order. */
  path: string;
  access: Access;
  run(context: RouteContext, url: URL, params: Record<string, string>): Promise<unknown>;
  /** Only of a `socketRoute`. */
  serveSocket?(client: WebSocket, caller: Caller): void;
}

/** Returned by a route whose answer is not the usual `{ data }`: bytes, cookies, or bare JSON. */
export class RawAnswer {
  readonly write: (response: ServerResponse) => void | Promise<void>;

  constructor(write: RawAnswer['write']) {
    this.write = write;
  }
}

type ParamNames<Path extends string> = Path extends `${string}/:${infer Name}/${infer Rest}`
  ? Name | ParamNames<`/${Rest}`>
  : Path extends `${string}/:${infer Name}`
    ? Name
    : never;

type Params<Path extends string> = Record<ParamNames<Path>, string>;

interface RouteOptions<Query, Body> {
  /** Sees texts, and a list of texts for a repeated key. */
  query?: z.ZodType<Query>;
  /** Sees the JSON body, `{}` when there is none. */
  body?: z.ZodType<Body>;
  access?: Access;
}

type Handler<Path extends string, Query, Body> = (
  input: RouteContext & { params: Params<Path>; query: Query; body: Body },
) => unknown;

/** A route whose handler gets parsed input; what it returns is answered as `{ data }`. */
export function route<Path extends string, Query = undefined, Body = undefined>(
  method: Method,
  path: Path,
  options: RouteOptions<Query, Body>,
  handle: Handler<Path, Query, Body>,
): Route;
export function route(
  method: Method,
  path: string,
  options: RouteOptions<unknown, unknown>,
  handle: Handler<string, unknown, unknown>,
): Route {
  return {
    method,
    path,
    access: options.access ?? 'user',
    async run(context, url, params) {
      const query = options.query && parseInput(options.query, readQuery(url));
      const body =
        options.body && parseInput(options.body, await readJsonBody(context.request, options.access === 'public'));
      return handle({ ...context, params, query, body });
    },
  };
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  sendJsonText(response, status, JSON.stringify(value));
}

export function sendJsonText(response: ServerResponse, status: number, text: string | Buffer): void {
  const body = typeof text === 'string' ? Buffer.from(text) : text;
  const isPacked = body.length >= WORTH_PACKING_BYTES && acceptsZstd(response.req);
  const sent = isPacked ? pack(body) : body;
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': sent.length,
    'cache-control': 'no-store',
    ...(isPacked && { 'content-encoding': 'zstd' }),
  });
  response.end(sent);
}

/** Our own windows do. Any other method would take longer than it saves them. */
function acceptsZstd({ headers }: IncomingMessage): boolean {
  return /\bzstd\b/.test(String(headers['accept-encoding']));
}

/** Lists repeat themselves: thousands of conversations shrink to a thirtieth, in a fraction of the time of sending them. */
function pack(body: Buffer): Buffer {
  const { constants, zstdCompressSync } = process.getBuiltinModule('node:zlib');
  return zstdCompressSync(body, { params: { [constants.ZSTD_c_compressionLevel]: 1 } });
}
