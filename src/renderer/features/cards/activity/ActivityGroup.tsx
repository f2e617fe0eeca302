import { clsx } from 'clsx';
import { ListTree } from 'lucide-react';
import { memo, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { StatusDot } from '../parts/marks.tsx';
import { useFollowEnd } from '../parts/use-follow-end.ts';
import { useUnfolded } from '../parts/use-unfolded.ts';
import { MessageText } from '../text/MessageText.tsx';
import { MessageTips } from '../tips/MessageTips.tsx';
import styles from './activity.module.css';
import { ThinkingBlock } from './ThinkingBlock.tsx';
import { ToolStepRow } from './ToolStepRow.tsx';
import { toToolStepItems } from './tool-steps.ts';
import { describeActivity, thinkingPreviewLine } from './wording.ts';

interface ActivityGroupProps {
  messages: ChatMessage[];
  running: boolean;
  hasResult: boolean;
  highlightedMessageId?: string;
  onInspect(): void;
}

/** A stretch of the agent's work: open while it goes on, one line once there is an answer. */
export function ActivityGroup({ messages, running, hasResult, highlightedMessageId, onInspect }: ActivityGroupProps) {
  const { t } = useTranslation();
  const [first] = messages;
  const [isOpen, setOpen] = useUnfolded(`group:${first?.id}`, running && !hasResult, Boolean(highlightedMessageId));
  const following = useFollowEnd<HTMLDivElement>(running);
  if (!first) return null;

  const isSingleStep = messages.length === 1 && toToolStepItems(first).length === 1;
  const isSingle = isSingleStep || (messages.length === 1 && first.type === 'thinking');
  const { title, summary, failureCount, cancelCount, duration } = describeActivity(messages, running, t);
  const remark = messages.findLast((row) => row.type === 'text');
  return (
    <div
      className={styles.group}
      data-testid="activity-group"
      data-expanded={isOpen}
      data-running={running}
      data-single-step={isSingleStep || undefined}
    >
      {!isSingle && (
        <Disclosure
          data-testid="message-activity-toggle"
          title={title}
          icon={running ? <StatusDot tone="info" isBusy /> : <ListTree size={14} aria-hidden />}
          preview={remark && thinkingPreviewLine(remark.content.content, false)}
          suffix={
            (failureCount > 0 || duration) && (
              <span>
                {failureCount > 0 && (
                  <span className={styles.failed}>{t('messages.toolFailedCount', { count: failureCount })}</span>
                )}
                {duration && ` · ${duration}`}
              </span>
            )
          }
          isOpen={isOpen}
          onToggle={setOpen}
          onInspect={onInspect}
        >
          <span>{summary}</span>
          {cancelCount > 0 && <span className={styles.aside}>{t('messages.canceledExecution')}</span>}
        </Disclosure>
      )}
      {(isSingle || isOpen) && (
        <div className={clsx(!isSingle && [card.branch, styles.members])} {...following}>
          {messages.map((message) => (
            <Member
              key={message.id}
              message={message}
              isRunning={running}
              isStandalone={isSingle}
              isHighlighted={message.id === highlightedMessageId}
              onInspect={onInspect}
            />
          ))}
        </div>
      )}
    </div>
  );
}

interface MemberProps {
  message: ChatMessage;
  isRunning: boolean;
  isStandalone: boolean;
  isHighlighted: boolean;
  onInspect(): void;
}

const Member = memo(function Member({ message, ...props }: MemberProps) {
  const { isHighlighted, onInspect } = props;
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isHighlighted) element.current?.scrollIntoView({ block: 'nearest' });
  }, [isHighlighted]);

  return (
    <div ref={element} className={styles.member} data-kind={message.type} data-highlighted={isHighlighted}>
      {message.type === 'thinking' && <ThinkingBlock message={message} {...props} />}
      {message.type === 'text' && <MessageText message={message} />}
      {message.type === 'tips' && <MessageTips message={message} />}
      <MessageToolGroupSummary message={message} onInspect={onInspect} />
    </div>
  );
});

function MessageToolGroupSummary({ message, onInspect }: Pick<MemberProps, 'message' | 'onInspect'>) {
  return toToolStepItems(message).map((step) => <ToolStepRow key={step.key} step={step} onInspect={onInspect} />);
}
