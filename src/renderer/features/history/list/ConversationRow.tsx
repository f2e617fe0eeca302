/*
 * Draws one chat of the history as a button with an icon, a name and marks, followed by a drag
 * handle if given and a menu. What a click does is left to the controls from the context: outside
 * batch mode they open the chat, and in batch mode they select it. The presence of selectedIds is
 * what signals batch mode; the row then becomes a checkbox and loses its menu and its mark. The
 * menu's entries are built from the conversation and the same controls.
 */
import { clsx } from 'clsx';
import {
  Archive,
  CalendarClock,
  CircleAlert,
  GitBranch,
  Mail,
  MailOpen,
  Pencil,
  Pin,
  PinOff,
  Square,
  SquareCheck,
} from 'lucide-react';
import { type MouseEvent, memo, type ReactNode, useState, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import item from '../../../base/widgets/SiderItem.module.css';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { getListedConversationName } from '../../../state/conversations/conversation-list.ts';
import {
  clearManualUnread,
  conversationMarks,
  markManualUnread,
} from '../../../state/conversations/conversation-marks.ts';
import { CronStatusBadge } from '../../../state/schedules/CronStatusBadge.tsx';
import { archiveConversation, togglePin } from '../actions/changes.ts';
import { ConversationAvatar } from '../ConversationAvatar.tsx';
import { isConversationPinned } from '../grouping.ts';
import { type HistoryControls, useHistoryControls } from './context.ts';
import { getMark, MARK_LABELS } from './mark.tsx';
import styles from './Row.module.css';
import { RowMenu } from './RowMenu.tsx';

export interface ConversationRowProps {
  conversation: Conversation;
  /** The row belongs to a project. */
  isIndented: boolean;
  /**
   * Shared by the main button and the menu button, so a row enters or leaves the Tab order as a
   * whole.
   */
  tabIndex: number;
  /**
   * Takes the place of the pin icon. It is drawn beside the main button, not in it, because
   * buttons must not be nested.
   */
  dragHandle?: ReactNode;
}

/**
 * With memo, a redraw of the list skips rows whose props are unchanged. Changes of the context,
 * the marks or the job status still reach the row through its hooks.
 */
export const ConversationRow = memo(function ConversationRow({
  conversation,
  isIndented,
  tabIndex,
  dragHandle,
}: ConversationRowProps) {
  const { t } = useTranslation();
  const { id, name, extra } = conversation;
  const controls = useHistoryControls();
  const { openId, selectedIds, choose, cronJobs } = controls;
  // The snapshot is this chat's status alone, so news about another chat's jobs does not redraw
  // the row.
  const cronStatus = useSyncExternalStore(cronJobs.subscribe, () => cronJobs.getJobStatus(id));
  // Selecting undefined in batch mode also keeps changes of the marks from redrawing the row.
  const mark = useStore(conversationMarks, (marks) => (selectedIds ? undefined : getMark(marks, id)));
  const [isMenuOpen, setMenuOpen] = useState(false);
  // Undefined outside batch mode, true or false within it.
  const isChecked = selectedIds?.has(id);
  // A busy chat shows its warning or spinner in place of the avatar, the schedule badge and the
  // pin. In batch mode there is no mark, so this is false and the avatar or badge stays.
  const isBusy = mark === 'waiting' || mark === 'generating';
  const Checkbox = isChecked ? SquareCheck : Square;

  // A right click opens the same menu as the button at the end of the row, since both set one
  // state. The browser's own menu is held back in batch mode too, although nothing opens in its
  // place.
  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    if (!selectedIds) setMenuOpen(true);
  }

  return (
    <div
      className={clsx(
        'orvel-history-row',
        item.row,
        styles.row,
        id === openId && item.selected,
        isChecked && styles.checked,
      )}
      data-mark={mark}
    >
      <button
        type="button"
        className={item.open}
        tabIndex={tabIndex}
        aria-current={id === openId ? 'page' : undefined}
        {...(selectedIds && { role: 'checkbox', 'aria-checked': isChecked })}
        onClick={() => choose(conversation)}
        onContextMenu={openMenu}
      >
        {isIndented && <span className={styles.indent} />}
        {selectedIds && <Checkbox className={styles.checkbox} aria-hidden />}
        <span className={clsx(item.icon, styles.icon)}>
          <span aria-hidden>
            {mark === 'waiting' && <CircleAlert className={styles.waiting} />}
            {mark === 'generating' && <Spinner />}
            {!isBusy && cronStatus === 'none' && <ConversationAvatar conversation={conversation} size={16} />}
            {!isBusy && <CronStatusBadge status={cronStatus} size={16} />}
          </span>
          {isConversationPinned(conversation) && !isBusy && !selectedIds && !dragHandle && (
            <Pin size={14} className={item.pin} aria-hidden />
          )}
        </span>
        <EllipsisText>{name || t('conversation.welcome.newConversation')}</EllipsisText>
        {extra.fork && <ForkMark parentId={extra.fork.parent_conversation_id} />}
        {mark && <span role="img" className={styles.mark} aria-label={t(MARK_LABELS[mark])} />}
      </button>
      {dragHandle}
      {!selectedIds && (
        <RowMenu
          label={t('common.more')}
          tabIndex={tabIndex}
          isOpen={isMenuOpen}
          onOpenChange={setMenuOpen}
          getItems={() => listMenuItems(conversation, controls)}
        />
      )}
    </div>
  );
});

function ForkMark({ parentId }: { parentId: string }) {
  const { t } = useTranslation();
  // When no name is found for the parent, the label says only that the chat is a fork.
  const name = getListedConversationName(parentId);
  const label = name ? t('conversation.history.forkedFrom', { name }) : t('conversation.history.forkedConversation');
  return (
    <span role="img" className={styles.fork} title={label} aria-label={label}>
      <GitBranch size={12} aria-hidden />
    </span>
  );
}

/**
 * RowMenu asks for these entries only while it draws an open menu, so rows with a closed menu do
 * not pay for them.
 */
function listMenuItems(conversation: Conversation, { startRename, handleCreateCronTask }: HistoryControls) {
  const { id } = conversation;
  const isPinned = isConversationPinned(conversation);
  // Read directly rather than through a hook, because this is a plain function that is called
  // while RowMenu renders.
  const isUnread = conversationMarks.get().manualUnreadConversationIds.has(id);
  // Each key is also the last part of its label's translation key: "unpin" is looked up as
  // conversation.history.unpin. A renamed key therefore needs a matching translation.
  return [
    { key: isPinned ? 'unpin' : 'pin', icon: isPinned ? <PinOff /> : <Pin />, onClick: () => togglePin(conversation) },
    isUnread
      ? { key: 'markAsRead', icon: <MailOpen />, onClick: () => clearManualUnread(id) }
      : { key: 'markAsUnread', icon: <Mail />, onClick: () => markManualUnread(id) },
    { key: 'rename', icon: <Pencil />, onClick: () => startRename(conversation) },
    { key: 'createCronTask', icon: <CalendarClock />, onClick: () => handleCreateCronTask(conversation) },
    { key: 'archive', icon: <Archive />, onClick: () => archiveConversation(id) },
  ].map((entry) => ({ ...entry, label: i18n.t(`conversation.history.${entry.key}`) }));
}
