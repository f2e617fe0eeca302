import type { McpServerRef } from '../../common/records/mcp.ts';

export { mcpServerRefSchema } from './schemas.ts';

export interface McpChoice {
  /** Stored servers, taken whether enabled or not. Without a list, all enabled ones are taken. */
  ids?: readonly string[];
  /** Servers that a window sent whole. One that is also stored is taken from the store, since windows see masks. */
  refs?: readonly McpServerRef[];
}

export interface McpService {
  /** With their secrets in the clear: for starting an agent, never for an answer or a log. */
  forSession(choice?: McpChoice): McpServerRef[];
}
