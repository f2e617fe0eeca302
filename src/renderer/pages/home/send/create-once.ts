import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';

export const createConversationOnce = makeOnce({
  create: ipcBridge.conversation.create.invoke,
  find: getConversationOrNull,
});
