import { clsx } from 'clsx';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { StatusDot, StreamCursor } from '../parts/marks.tsx';
import { useFollowEnd } from '../parts/use-follow-end.ts';
import { useUnfolded } from '../parts/use-unfolded.ts';
import styles from './activity.module.css';
import { formatDuration, formatThinkingTime } from './wording.ts';

/** A thought outside an activity group, with a clock that runs while the agent thinks. */
export function ThinkingMessage({ message: { id, created_at, content } }: { message: ChatMessage<'thinking'> }) {
  const { t } = useTranslation();
  const isDone = content.status === 'done';
  const [isOpen, setOpen] = useUnfolded(`thought:${id}`);
  const following = useFollowEnd<HTMLParagraphElement>(!isDone);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (isDone) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isDone]);
  const time = isDone ? formatThinkingTime([content], t) : formatDuration(now - created_at, t);

  return (
    <div className={styles.group}>
      <Disclosure
        icon={!isDone && <StatusDot tone="info" isBusy />}
        suffix={time && `· ${time}`}
        isOpen={isOpen}
        onToggle={setOpen}
      >
        {isDone ? t('conversation.thinking.complete') : content.subject || t('conversation.thinking.label')}
      </Disclosure>
      {isOpen && (
        <p className={clsx(card.branch, card.secondary, styles.thought)} {...following}>
          <span>{content.content}</span>
          {!isDone && <StreamCursor />}
        </p>
      )}
    </div>
  );
}
