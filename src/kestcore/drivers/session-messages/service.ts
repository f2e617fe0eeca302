import { createToolServer } from '../../base/tool-server/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import { createPost, type PostParts } from './post.ts';

/** Lets an agent write to a conversation that its user has mentioned, and answer one that has written to it. */
export function startSessionMessages(
  parts: PostParts & { sessions: Pick<SessionService, 'addContributor'>; getPort(): number },
) {
  const post = createPost(parts);
  const tools = createToolServer({
    id: 'conversation-tools',
    name: 'conversations',
    path: '/mcp/conversations',
    getPort: parts.getPort,
    open: async (conversationId) => (await import('./tools.ts')).createMessageTools(post, conversationId),
  });
  // Also while the switch is off: an agent gets its servers only when its session opens.
  const stopContributing = parts.sessions.addContributor(({ id }) => ({ servers: [tools.grant(id)] }));

  function stop(): void {
    stopContributing();
    post.stop();
  }
  return { routes: tools.routes, stop };
}
