import { once } from 'node:events';
import { chmodSync } from 'node:fs';
import { createServer } from 'node:http';
import { delimiter, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js';
import { InvalidGrantError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import type { OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { fieldsOf, parseJson } from '../../src/common/values.ts';
import { createTemporaryFolder, writeFiles } from './temporary-folder.ts';

/** Holds a key, as the addresses of many services do. */
const PATH = '/NDk5YjY0ZTgtMTFl/mcp';

/**
 * An MCP server behind the protocol library's own example of a sign-in, with the tool "whoami". In `env` the system's
 * browser is a user who agrees at once. With `isRenewable` it also gives refresh tokens, each good for one use, to whoever
 * asks for them as many services want it. With `takesStrangers: false` no client can register itself. With `isListPublic`
 * only calls need the sign-in.
 */
export async function startOAuthMcpServer({
  lifetimeSeconds = 3600,
  isRenewable = false,
  takesStrangers = true,
  isListPublic = false,
} = {}) {
  const demo = new DemoInMemoryAuthProvider();
  const accessTokens = new Set<string>();
  const refreshTokens = new Set<string>();
  const revoked: string[] = [];
  /** How many of the next sign-in pages the user closes instead of agreeing. */
  const control = { pagesToClose: 0 };

  function issue(access_token: string, scope = '') {
    accessTokens.add(access_token);
    const refresh_token = isRenewable && scope.includes('offline_access') ? `refresh-${access_token}` : undefined;
    if (refresh_token) refreshTokens.add(refresh_token);
    return { access_token, refresh_token, token_type: 'bearer', expires_in: lifetimeSeconds, scope };
  }

  const provider: OAuthServerProvider = {
    clientsStore: takesStrangers ? demo.clientsStore : { getClient: () => undefined },
    authorize: demo.authorize.bind(demo),
    challengeForAuthorizationCode: demo.challengeForAuthorizationCode.bind(demo),
    verifyAccessToken: demo.verifyAccessToken.bind(demo),
    async exchangeAuthorizationCode(client, code) {
      const { access_token, scope } = await demo.exchangeAuthorizationCode(client, code);
      return issue(access_token, scope);
    },
    async exchangeRefreshToken(_client, token) {
      if (!refreshTokens.delete(token)) throw new InvalidGrantError('Unknown refresh token');
      return issue(crypto.randomUUID(), 'offline_access');
    },
    revokeToken: async (_client, { token }) => void revoked.push(token),
  };

  const app = createMcpExpressApp();
  const listener = createServer(async (request, response) => {
    if (control.pagesToClose > 0 && request.url?.startsWith('/authorize')) {
      control.pagesToClose -= 1;
      return response.end();
    }
    if (request.url !== PATH) return app(request, response);
    const token = request.headers.authorization?.replace('Bearer ', '') ?? '';
    const body = parseJson(await text(request));
    const isPublic = isListPublic && fieldsOf(body).method !== 'tools/call';
    if (!accessTokens.has(token) && !isPublic) {
      return response.writeHead(401, { 'www-authenticate': 'Bearer scope="tools"' }).end();
    }
    if (request.method !== 'POST') return response.writeHead(405).end();
    const server = new McpServer({ name: 'private', version: '1' });
    server.registerTool('whoami', {}, () => ({ content: [{ type: 'text', text: 'The signed-in user' }] }));
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
    await server.connect(transport);
    await transport.handleRequest(request, response, body);
  });
  await once(listener.listen(0, '127.0.0.1'), 'listening');
  const address = listener.address();
  const url = `http://127.0.0.1:${typeof address === 'object' && address?.port}${PATH}`;
  const scopesSupported = ['tools', 'offline_access'];
  app.use(mcpAuthRouter({ provider, issuerUrl: new URL('/', url), resourceServerUrl: new URL(url), scopesSupported }));

  const programs = createTemporaryFolder();
  for (const name of ['xdg-open', 'open']) {
    writeFiles(programs.path, { [name]: `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n` });
    chmodSync(join(programs.path, name), 0o755);
  }

  return Object.assign(control, {
    url,
    env: { PATH: programs.path + delimiter + process.env.PATH },
    accessTokens,
    refreshTokens,
    revoked,
    [Symbol.dispose]() {
      listener.close().closeAllConnections();
      programs.remove();
    },
  });
}
