import type { MemoryService } from '../../data/memory/service.ts';
import type { MessageService } from '../../data/messages/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';

interface Parts {
  memory: Pick<MemoryService, 'isEnabled' | 'recall'>;
  messages: Pick<MessageService, 'firstText'>;
  sessions: Pick<SessionService, 'addContributor'>;
}

/** Tells an agent what was remembered when its conversation began and bears on its first message. */
export function startRecall({ memory, messages, sessions }: Parts) {
  const stop = sessions.addContributor(({ id, created_at, extra }) => {
    // Whoever writes to a bot need not be the user.
    if (extra.channel_chat_id) return undefined;
    const entries = memory.isEnabled() ? memory.recall(messages.firstText(id), created_at) : [];
    if (entries.length === 0) return undefined;
    const lines = entries.map(({ category, content }) => `- (${category}) ${content.replaceAll('\n', '\n  ')}`);
    return {
      instructions: ['The user has asked you to remember the following. Heed what applies to the task.', ...lines].join(
        '\n',
      ),
    };
  });
  return { stop };
}
