import type { ApiConversation } from '../../src/common/records/conversation.ts';
import { startTestBackend, type TestBackendOptions } from './backend.ts';
import { createChat } from './chat.ts';
import { createConversation, registerScriptedAgent } from './scripted-conversation.ts';

type ChatOptions = Parameters<typeof createConversation>[2] & { flags?: string[]; assistantId?: string };

/** The real backend with one socket, and conversations with the scripted agent on request. */
export async function startScriptedBackend(options?: TestBackendOptions) {
  const backend = await startTestBackend(options);
  const socket = await backend.openSocket();
  const join = (conversation: ApiConversation) => createChat(backend, socket, conversation);

  async function openChat({ flags, assistantId, ...fields }: ChatOptions = {}) {
    const id = assistantId ?? (await registerScriptedAgent(backend, flags)).assistant.id;
    return join(await createConversation(backend, id, fields));
  }

  return { ...backend, socket, join, openChat };
}
