import { randomBytes } from 'node:crypto';
import type { ApiConversation } from '../../common/records/conversation.ts';
import type { McpServerRef } from '../../common/records/mcp.ts';
import { BUTLER_ID } from '../assistants/service.ts';
import type { ButlerParts } from './tools.ts';

export const BUTLER_TOOLS_PATH = '/mcp/butler';

export type Butler = ReturnType<typeof createButler>;

/** The butler's tools, as an MCP server that any agent can use. Its token opens these tools and nothing else. */
export function createButler(parts: ButlerParts, getPort: () => number) {
  const authorization = `Bearer ${randomBytes(32).toString('hex')}`;
  return {
    authorization,

    serversFor({ assistant }: ApiConversation): McpServerRef[] {
      if (assistant?.id !== BUTLER_ID) return [];
      const url = `http://127.0.0.1:${getPort()}${BUTLER_TOOLS_PATH}`;
      return [{ id: 'butler-tools', name: 'orvel-rure', transport: { type: 'http', url, headers: { authorization } } }];
    },

    /** The protocol library is large, so it loads only now. */
    openServer: async () => (await import('./tools.ts')).createToolServer(parts),
  };
}
