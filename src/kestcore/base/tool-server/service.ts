import { randomBytes } from 'node:crypto';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { McpServerRef } from '../../../common/records/mcp.ts';
import { ApiError } from '../errors.ts';
import { isSameSecret } from '../http/caller.ts';
import { RawAnswer, type Route, route } from '../http/route.ts';

const PROGRESS_INTERVAL_MS = 20_000;

export interface ToolServerOptions {
  id: string;
  /** Agents put it before the name of each tool. */
  name: string;
  path: string;
  getPort(): number;
  /** Makes the tools for one request of this holder. The protocol library is large: load it here, with `import()`. */
  open(holder: string): Promise<McpServer>;
}

/**
 * Tools of the backend, as an MCP server that any agent can use. Each holder (a conversation, a member of a team) has
 * a token of its own, which opens these tools and nothing else and tells them who calls. No token outlives the process.
 */
export function createToolServer({ id, name, path, getPort, open }: ToolServerOptions) {
  const authorizations = new Map<string, string>();

  /** The server as the holder's agent gets it; the same until it is revoked. */
  function grant(holder: string): McpServerRef {
    const authorization = authorizations.get(holder) ?? `Bearer ${randomBytes(32).toString('hex')}`;
    authorizations.set(holder, authorization);
    const url = `http://127.0.0.1:${getPort()}${path}`;
    return { id, name, transport: { type: 'http', url, headers: { authorization } } };
  }

  function identify(offered: string): string {
    for (const [holder, authorization] of authorizations) {
      if (isSameSecret(offered, authorization)) return holder;
    }
    throw new ApiError('UNAUTHORIZED', 'Authentication is required');
  }

  const routes: Route[] = [
    route('POST', path, { access: 'token' }, ({ request }) => {
      const holder = identify(request.headers.authorization ?? '');
      return new RawAnswer(async (response) => {
        const { StreamableHTTPServerTransport } = await import('@modelcontextprotocol/sdk/server/streamableHttp.js');
        const transport = new StreamableHTTPServerTransport();
        const server = await open(holder);
        const stopTelling = new AbortController();
        response.once('close', () => {
          stopTelling.abort();
          void server.close();
        });
        await server.connect(transport);
        tellProgress(transport, stopTelling.signal);
        await transport.handleRequest(request, response);
      });
    }),
    // Clients ask for a stream of notifications. This status says that there is none; a 401 would start a sign-in.
    route('GET', path, { access: 'token' }, () => new RawAnswer((response) => void response.writeHead(405).end())),
  ];

  return { routes, grant, revoke: (holder: string) => void authorizations.delete(holder) };
}

/** A tool may wait for the user, and agents give up a call that they hear nothing of. */
function tellProgress(transport: Transport, ended: AbortSignal): void {
  const hear = transport.onmessage;
  transport.onmessage = (message, extra) => {
    if ('id' in message && 'method' in message) {
      const { id, params } = message;
      const progressToken = params?._meta?.progressToken;
      let progress = 0;
      const tell = () => {
        progress += 1;
        const news = { jsonrpc: '2.0', method: 'notifications/progress', params: { progressToken, progress } } as const;
        transport.send(news, { relatedRequestId: id }).catch(() => {}); // The agent has hung up.
      };
      const timer = progressToken === undefined ? undefined : setInterval(tell, PROGRESS_INTERVAL_MS);
      ended.addEventListener('abort', () => clearInterval(timer));
    }
    hear?.(message, extra);
  };
}
