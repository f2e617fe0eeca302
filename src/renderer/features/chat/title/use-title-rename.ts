import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/index.ts';
import { refreshConversationCache } from '../../../state/conversations/conversation-cache.ts';
import { eventBus } from '../../../state/events/event-bus.ts';

export function useTitleRename(
  conversationId: string,
  title: string,
  onRename = (name: string) => rename(conversationId, name),
) {
  const { t } = useTranslation();
  /** Nothing while the title is not being edited. */
  const [draft, setDraft] = useState<string>();
  const [isSaving, setSaving] = useState(false);

  /** False when the title could not be changed, which leaves it open for another try. */
  async function submit(): Promise<boolean> {
    if (isSaving) return true;
    const name = draft?.trim();
    if (name && name !== title.trim()) {
      setSaving(true);
      const isRenamed = await onRename(name);
      setSaving(false);
      if (!isRenamed) {
        toast.error(t('conversation.history.renameFailed'));
        return false;
      }
      toast.success(t('conversation.history.renameSuccess'));
    }
    setDraft(undefined);
    return true;
  }

  return { draft, setDraft, isSaving, submit };
}

async function rename(id: string, name: string): Promise<boolean> {
  try {
    if (!(await ipcBridge.conversation.update.invoke({ id, updates: { name } }))) return false;
  } catch (error) {
    console.error('Failed to update conversation title:', error);
    return false;
  }
  // The name is stored whether or not it can be read back.
  await refreshConversationCache(id).catch((error: unknown) => console.warn('Failed to read the new title:', error));
  eventBus.emit('chat.history.refresh');
  return true;
}
