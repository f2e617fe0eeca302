import type { ApiConversation, ConversationOverrides } from '../../src/common/records/conversation.ts';
import { startTestBackend, type TestBackendOptions } from './backend.ts';
import { createChat } from './chat.ts';
import { createConversation } from './conversations.ts';
import { registerScriptedAgent } from './scripted-conversation.ts';

interface ChatOptions extends Partial<ApiConversation> {
  /** Without one, the scripted agent is registered anew, with `flags`. */
  assistantId?: string;
  flags?: string[];
  overrides?: ConversationOverrides;
}

/** The real backend with one socket, and conversations with the scripted agent on request. */
export async function startScriptedBackend(options?: TestBackendOptions) {
  const backend = await startTestBackend(options);
  const socket = await backend.openSocket();
  const join = (conversation: ApiConversation) => createChat(backend, socket, conversation);

  async function openChat({ flags, assistantId, overrides, ...fields }: ChatOptions = {}) {
    const id = assistantId ?? (await registerScriptedAgent(backend, flags)).assistant.id;
    const assistant = { id, conversation_overrides: overrides };
    return join(await createConversation(backend, { name: 'A test', assistant, ...fields }));
  }

  return { ...backend, socket, join, openChat };
}
