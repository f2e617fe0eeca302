import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getConversationOrNull } from '../conversations/conversation-cache.ts';
import { createEarlyChats } from './history/early-chat.ts';
import { fetchMessagePage } from './message-pages.ts';

/** A chat's record and newest messages, asked for while the code that shows them is still on its way. */
export const earlyChats = createEarlyChats(
  (id) => ({ conversation: getConversationOrNull(id), page: fetchMessagePage(id) }),
  ipcBridge,
);
