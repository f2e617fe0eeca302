/*
 * Runs a loopback HTTP server through which agents reach the media studio, and makes it known in
 * two places: a file in the given folder and the backend's list of MCP servers. Address and token
 * come from the running server, so it has to start before either is written. The token is created
 * anew on each registration, which is why an existing backend entry is updated and not left as it
 * was.
 */
import { addAbortListener } from 'node:events';
import { join } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isMediaStudioServer, MEDIA_STUDIO_SERVER_NAME } from '../../../common/builtin-mcp.ts';
import type { McpServerPayload } from '../../../common/records/mcp.ts';
import { createToken, isSameToken, startLoopbackServer } from '../../base/http/server.ts';
import { WriteFile } from '../../base/storage/json-store.ts';
import type { MediaStudio } from './studio.ts';

/** Offers the studio to agents until the signal. Neither it nor the protocol is loaded before an agent calls. */
export async function registerMediaTools(
  getStudio: () => Promise<MediaStudio>,
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  const token = createToken();
  const authorization = `Bearer ${token}`;
  const server = await startLoopbackServer('[MediaStudio]', async (request, response) => {
    // The token is checked first, so a caller without it gets 401 whatever path or method it
    // tries.
    if (!isSameToken(request.headers.authorization, authorization)) return response.writeHead(401).end();
    if (request.url !== '/mcp') return response.writeHead(404).end();
    if (request.method !== 'POST') return response.writeHead(405).end();
    return (await import('./tools.ts')).answerToolRequest(getStudio, request, response);
  });
  // An already aborted signal also triggers this listener, so the server does not outlive a signal
  // that fired during the start.
  addAbortListener(signal, server.stop);

  const url = `${server.origin}/mcp`;
  await WriteFile(join(folder, 'mcp-listener.json'), JSON.stringify({ url, token }));
  const transport = { type: 'http', url, headers: { Authorization: authorization } } as const;
  await enterInBackend({
    name: MEDIA_STUDIO_SERVER_NAME,
    description: 'Generate images and videos with the models configured in the model settings.',
    builtin: true,
    transport,
    original_json: JSON.stringify({ mcpServers: { [MEDIA_STUDIO_SERVER_NAME]: transport } }, null, 2),
  });
}

async function enterInBackend(data: McpServerPayload): Promise<void> {
  const { listServers, createServer, updateServer, toggleServer } = ipcBridge.mcpService;
  const known = (await listServers.invoke()).filter(isMediaStudioServer);
  // An entry with the current name wins; otherwise the first one recognised as the studio's is
  // reused and gets the current name through the update.
  const former = known.find(({ name }) => name === data.name) ?? known[0];
  const { id, enabled } = await (former ? updateServer.invoke({ id: former.id, data }) : createServer.invoke(data));
  // The call takes no target state, so it is made only when the entry is off.
  if (!enabled) await toggleServer.invoke({ id });
}
