import { createToolServer } from '../../base/tool-server/service.ts';
import { BUTLER_ID } from '../../data/assistants/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import type { ButlerParts } from './tools.ts';

export const BUTLER_TOOLS_PATH = '/mcp/butler';

/** Gives the butler's conversations the tools for setting the application up. */
export function startButler(
  parts: ButlerParts & { sessions: Pick<SessionService, 'addContributor'>; getPort(): number },
) {
  const tools = createToolServer({
    id: 'butler-tools',
    name: 'orvel-rure',
    path: BUTLER_TOOLS_PATH,
    getPort: parts.getPort,
    open: async () => (await import('./tools.ts')).createButlerTools(parts),
  });
  const stop = parts.sessions.addContributor(({ assistant }) =>
    assistant?.id === BUTLER_ID ? { servers: [tools.grant(BUTLER_ID)] } : undefined,
  );
  return { routes: tools.routes, stop };
}
