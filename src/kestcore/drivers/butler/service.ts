import { createToolServer } from '../../base/tool-server/service.ts';
import { BUTLER_ID } from '../../data/assistants/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import type { ExtensionParts } from './extension-tools.ts';
import type { ButlerParts } from './tools.ts';

export const BUTLER_TOOLS_PATH = '/mcp/butler';

/** Gives the butler's conversations the tools for setting the application up. */
export function startButler(
  parts: ButlerParts & ExtensionParts & { sessions: Pick<SessionService, 'addContributor'>; getPort(): number },
) {
  const tools = createToolServer({
    id: 'butler-tools',
    name: 'orvel-rure',
    path: BUTLER_TOOLS_PATH,
    getPort: parts.getPort,
    async open(conversationId) {
      const server = (await import('./tools.ts')).createButlerTools(parts);
      (await import('./extension-tools.ts')).addExtensionTools(server, parts, conversationId);
      return server;
    },
  });
  const stop = parts.sessions.addContributor(({ id, assistant }) =>
    assistant?.id === BUTLER_ID ? { servers: [tools.grant(id)] } : undefined,
  );
  return { routes: tools.routes, stop };
}
