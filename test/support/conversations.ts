import type { ApiConversation, ConversationPage } from '../../src/common/records/conversation.ts';
import type { BackendClient } from './backend-client.ts';

/** With the built-in engine's assistant, unless `fields` names another. */
export function createConversation(backend: BackendClient, fields: object = {}) {
  return backend.call<ApiConversation>('POST', '/api/conversations', {
    assistant: { id: 'generated-kestrix' },
    ...fields,
  });
}

export function listConversations(backend: BackendClient, query = 'limit=10000') {
  return backend.call<ConversationPage<ApiConversation>>('GET', `/api/conversations?${query}`);
}
