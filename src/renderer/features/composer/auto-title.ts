import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { i18n } from '../../base/language/i18n.ts';
import { getConversationOrNull } from '../../state/conversations/conversation-cache.ts';
import { getListedConversationName } from '../../state/conversations/conversation-list.ts';
import { fetchMessagePage } from '../../state/messages/message-pages.ts';
import { findTitle } from './message-texts.ts';

/** Names a conversation that still has the default name after its first message. Never fails. */
export async function checkAndUpdateTitle(id: string, firstInput?: string): Promise<void> {
  try {
    const defaultName = i18n.t('conversation.welcome.newConversation');
    // The list spares most sends a request, but may not know yet of a name that was just given.
    if ((getListedConversationName(id) ?? defaultName) !== defaultName) return;
    if ((await getConversationOrNull(id))?.name !== defaultName) return;
    const name = findTitle((await fetchMessagePage(id)).items, firstInput);
    if (name) await ipcBridge.conversation.update.invoke({ id, updates: { name, name_source: 'auto' } });
  } catch (error) {
    console.error('Failed to auto-update conversation title:', error);
  }
}
