/** What the rows of the history can change. None of these fails: each tells the person how it went. */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Conversation, ConversationUpdates } from '../../../../common/records/conversation.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { settleAll } from '../../../base/values/settle-all.ts';
import { refreshConversationCache } from '../../../state/conversations/conversation-cache.ts';
import { showListedExtras } from '../../../state/conversations/conversation-list.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { getConversationSortOrder, isConversationPinned } from '../grouping.ts';
import { planMove } from '../sort-order.ts';

/** Answers whether the name was stored. */
export async function renameConversation(id: string, name: string): Promise<boolean> {
  // `update` answers false instead of throwing, so this one check covers each way of failing.
  if (!(await update(id, { name }, 'Failed to update conversation name:'))) {
    toast.error(i18n.t('conversation.history.renameFailed'));
    return false;
  }
  // Not awaited: the name is already stored, so a failed reload is logged and changes neither the
  // answer nor the toast.
  refreshConversationCache(id).catch((error) => console.error('Failed to reload a renamed conversation:', error));
  eventBus.emit('chat.history.refresh');
  toast.success(i18n.t('conversation.history.renameSuccess'));
  return true;
}

export async function togglePin(conversation: Conversation): Promise<void> {
  // `pinned_at` is written only when pinning. Unpinning leaves the old time, since the extra
  // fields are merged.
  const extra = isConversationPinned(conversation) ? { pinned: false } : { pinned: true, pinned_at: Date.now() };
  if (await update(conversation.id, { extra }, 'Failed to toggle pin conversation:'))
    eventBus.emit('chat.history.refresh');
  else toast.error(i18n.t('conversation.history.pinFailed'));
}

/**
 * Puts the dragged conversation `id` at the place of `targetId` within the pinned ones.
 */
export async function movePinned(pinned: readonly Conversation[], id: string, targetId: string): Promise<void> {
  const items = pinned.map((conversation) => ({
    id: conversation.id,
    sortOrder: getConversationSortOrder(conversation),
  }));
  // Holds only the conversations that `planMove` gives a new order, so the others are neither
  // shown anew nor sent.
  const extras = new Map(planMove(items, id, targetId).map(({ id, sortOrder }) => [id, { sortOrder }]));
  // An empty plan means that nothing moved, so no request or refresh is needed.
  if (extras.size === 0) return;
  // Shown at once: the dropped row would jump back until the backend has answered.
  showListedExtras(extras);
  // Each update catches its own error, so one refusal neither stops the others nor keeps the
  // refresh below from being sent.
  await Promise.all(
    [...extras].map(([id, extra]) => update(id, { extra }, '[DragAndDrop] Failed to persist sort order:')),
  );
  eventBus.emit('chat.history.refresh');
}

export async function archiveConversation(id: string): Promise<void> {
  reportArchived(await archive([id]), 'conversation.history.archiveSuccess');
}

export async function archiveConversations(ids: readonly string[]): Promise<void> {
  reportArchived(await archive(ids), 'conversation.history.batchArchiveSuccess');
}

/** Answers how many were archived. */
async function archive(ids: readonly string[]): Promise<number> {
  // A refused id becomes a rejected result instead of an exception, so the other ids still go
  // through and can be counted.
  const results = await settleAll(ids, (item_id) =>
    ipcBridge.sidebar.archive.invoke({ item_type: 'conversation', item_id }),
  );
  for (const result of results) {
    if (result.status === 'rejected') console.error('Failed to archive conversation:', result.reason);
  }
  // Sent even when some or all were refused, as the list may have changed in part.
  eventBus.emit('chat.history.refresh');
  return results.filter(({ status }) => status === 'fulfilled').length;
}

/**
 * One archived conversation is enough for the success message, which then gives the real number:
 * 40 of 41 reads as 40. Zero takes the failure message.
 */
function reportArchived(count: number, successKey: string): void {
  if (count > 0) toast.success(i18n.t(successKey, { count }));
  else toast.error(i18n.t('conversation.history.archiveFailed'));
}

/**
 * Turns errors into false, which the callers here rely on: none of them has a `try` of its own.
 * `failureLine` is only for the console.
 */
async function update(id: string, updates: ConversationUpdates, failureLine: string): Promise<boolean> {
  try {
    // `merge_extra` is true only when extra fields are sent and undefined otherwise, so a plain
    // rename does not set it. An empty answer counts as not stored.
    return Boolean(await ipcBridge.conversation.update.invoke({ id, updates, merge_extra: updates.extra && true }));
  } catch (error) {
    console.error(failureLine, error);
    return false;
  }
}
