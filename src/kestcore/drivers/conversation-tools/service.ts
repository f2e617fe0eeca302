import { createToolServer } from '../../base/tool-server/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import { createPost, type PostParts } from './post.ts';
import type { ToolParts } from './tools.ts';

type Parts = PostParts & ToolParts & { sessions: Pick<SessionService, 'addContributor'>; getPort(): number };

/** The tools of every conversation: publishing a result, opening a file beside the chat, and writing to another conversation. */
export function startConversationTools(parts: Parts) {
  const post = createPost(parts);
  const tools = createToolServer({
    id: 'conversation-tools',
    name: 'orvel',
    path: '/mcp/conversation',
    getPort: parts.getPort,
    open: async (conversationId) => (await import('./tools.ts')).createConversationTools(parts, post, conversationId),
  });
  // Publishing only shows a card. The others ask: an opened page runs its scripts, a message sets an agent to work.
  const stopContributing = parts.sessions.addContributor(({ id }) => ({
    ownTools: {
      server: tools.grant(id),
      names: ['orvel_publish_output'],
      askingNames: ['orvel_open_preview', 'orvel_send_message'],
    },
  }));

  function stop(): void {
    stopContributing();
    post.stop();
  }
  return { routes: tools.routes, stop };
}
