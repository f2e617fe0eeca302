/*
 * Draws the row of actions under a text message: copying it, forking the conversation at it, and
 * the time it was written. The caller decides what is copied and whether a fork is offered, while
 * the hooks supply the copied and busy states.
 */
import { Check, Copy, GitBranch } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { toast } from '../../../base/kit/index.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { useToday } from '../../../base/language/today.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { useCopy } from '../parts/use-copy.ts';
import { useForkConversation } from './fork.ts';
import styles from './MessageText.module.css';
import { formatMessageTime } from './read-text.ts';

/**
 * In milliseconds for useCopy; the toast takes seconds, so 2000 becomes 2 there.
 */
const COPIED_MS = 2000;

interface MessageActionsProps {
  message: ChatMessage<'text'>;
  /**
   * A function, so that the text, which may join a whole turn, is built on a click and not on each
   * drawing.
   */
  getCopiedText(): string;
  canFork: boolean;
  testId?: string;
}

export function MessageActions({ message, getCopiedText, canFork, testId }: MessageActionsProps) {
  const { t, i18n } = useTranslation();
  const today = useToday();
  const { isCopied, copy } = useCopy(COPIED_MS);
  // The fork is asked for by msg_id, or by the row's own id if that is empty. A created_at that is
  // not finite draws no time, since toISOString throws on an invalid date.
  const { id, msg_id, conversation_id, created_at } = message;
  const { isForking, fork } = useForkConversation(conversation_id);

  async function copyAndTell(): Promise<void> {
    // The success message depends on what copy resolves to, so a falsy result shows none.
    if (await copy(getCopiedText())) toast.success(t('messages.copySuccess'), { duration: COPIED_MS / 1000 });
  }

  return (
    <div className={styles.actions} data-message-actions data-testid={testId}>
      <IconButton
        size="small"
        icon={isCopied ? Check : Copy}
        label={t(isCopied ? 'messages.copySuccess' : 'common.copy')}
        data-testid="message-copy-button"
        onClick={copyAndTell}
      />
      {canFork && (
        <IconButton
          size="small"
          icon={GitBranch}
          label={t('messages.fork.action')}
          isBusy={isForking}
          data-testid="message-fork-button"
          onClick={() => fork(msg_id || id)}
        />
      )}
      {Number.isFinite(created_at) && (
        <time dir="ltr" dateTime={new Date(created_at).toISOString()} title={formatDateTime(created_at, i18n.language)}>
          {formatMessageTime(created_at, today)}
        </time>
      )}
    </div>
  );
}
