/*
 * Reduces the state of conversations to a single mark, and draws one on a folded heading for the
 * conversations that it hides. The shared marks store holds sets of ids; getMark turns them into
 * one state for one id, and HiddenMark collects these states for its conversations and keeps the
 * most urgent. MARK_LABELS gives both the names of the states and their translation keys.
 */
import { clsx } from 'clsx';
import { CircleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { useStore } from '../../../base/react/store.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { type ConversationMarks, conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import styles from './Row.module.css';

export const MARK_LABELS = {
  waiting: 'conversation.taskSurface.activity.waitingInput',
  generating: 'common.processing',
  unread: 'messages.delivery.pending',
};

type Mark = keyof typeof MARK_LABELS;

/** The most urgent first. */
const MARKS: Mark[] = ['waiting', 'generating', 'unread'];

/**
 * The tests run in the order of MARKS, so a conversation that is generating and also unread yields
 * 'generating'. An id that is in none of the sets yields undefined.
 */
export function getMark(marks: ConversationMarks, id: string): Mark | undefined {
  if (marks.waitingConfirmationConversationIds.has(id)) return 'waiting';
  if (marks.generatingConversationIds.has(id)) return 'generating';
  const isUnread = marks.completionUnreadConversationIds.has(id) || marks.manualUnreadConversationIds.has(id);
  return isUnread ? 'unread' : undefined;
}

/** On a folded heading, for the conversations that it hides. */
export function HiddenMark({ conversations }: { conversations: readonly Conversation[] }) {
  const { t } = useTranslation();
  const mark = useStore(conversationMarks, (marks) => {
    // The set may also hold undefined, which MARKS never asks for. With one conversation unread
    // and another waiting, the result is 'waiting'.
    const found = new Set(conversations.map(({ id }) => getMark(marks, id)));
    return MARKS.find((each) => found.has(each));
  });
  if (!mark) return null;
  return (
    <span
      role="img"
      className={clsx(styles.hiddenMark, mark === 'unread' && styles.dot)}
      aria-label={t(MARK_LABELS[mark])}
    >
      {mark === 'waiting' && <CircleAlert size={14} className={styles.waiting} aria-hidden />}
      {mark === 'generating' && <Spinner size={14} />}
    </span>
  );
}
