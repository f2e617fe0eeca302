/*
 * Offers the butler's tools on an HTTP path and grants them to the butler's conversations alone.
 * When a conversation opens the tool server, one MCP server is made with the tools of both
 * modules; the contributor decides which conversations get a grant.
 */
import { createToolServer } from '../../base/tool-server/service.ts';
import { BUTLER_ID } from '../../data/assistants/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import type { ExtensionParts } from './extension-tools.ts';
import type { ButlerParts } from './tools.ts';

/** The last three put it to the user themselves. */
const UNASKED = ['describe_setup', 'import_skill', 'add_mcp_server', 'test_mcp_server'];
/**
 * For these the permission mode of the conversation decides. Each registered tool has its name in
 * one of the two lists, so a new tool needs an entry too.
 */
const ASKING = ['check_model', 'create_assistant', 'attach_skill'] as const;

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
      // The tool modules are loaded only when a conversation first opens them.
      const server = (await import('./tools.ts')).createButlerTools(parts);
      (await import('./extension-tools.ts')).addExtensionTools(server, parts, conversationId);
      return server;
    },
  });
  // Other assistants, and conversations without one, get undefined and therefore no grant.
  const stop = parts.sessions.addContributor(({ id, assistant }) =>
    assistant?.id === BUTLER_ID
      ? { ownTools: { server: tools.grant(id), names: UNASKED, askingNames: ASKING } }
      : undefined,
  );
  // The caller has to mount the routes, and calls `stop` to withdraw the contributor.
  return { routes: tools.routes, stop };
}
