import type { LiveConversation } from './live-conversation.ts';

/** Who looks for something opens one conversation after the other, and an agent can take hundreds of megabytes. */
const MAX_UNUSED_AGENTS = 5;

/** The agents that were started by a look at their conversation and have got nothing to do yet. */
export function createUnusedAgents(lives: ReadonlyMap<string, LiveConversation>) {
  /** Their conversations, the last one seen at the end. */
  const unused = new Set<string>();

  function noteStart(id: string): void {
    unused.delete(id);
    unused.add(id);
    for (const other of [...unused].slice(0, -MAX_UNUSED_AGENTS)) {
      unused.delete(other);
      const live = lives.get(other);
      // An agent that idled out may just be starting again, for somebody who looks at it now.
      if (live?.agent.getSession() && !live.getTurn()) void live.agent.stop();
    }
  }

  function noteLook(id: string): void {
    if (unused.delete(id)) unused.add(id);
  }

  return { noteStart, noteLook, noteUse: (id: string) => void unused.delete(id) };
}
