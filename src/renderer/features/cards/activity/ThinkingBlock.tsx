import { clsx } from 'clsx';
import { Brain } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { joinLines } from '../parts/format.ts';
import { StatusDot } from '../parts/marks.tsx';
import { useFollowEnd } from '../parts/use-follow-end.ts';
import { useUnfolded } from '../parts/use-unfolded.ts';
import styles from './activity.module.css';
import { formatThinkingTime, thinkingPreviewLine } from './wording.ts';

interface ThinkingBlockProps {
  message: ChatMessage<'thinking'>;
  isRunning: boolean;
  /** The thought is all that its group holds, and stands in place of the group's header. */
  isStandalone: boolean;
  isHighlighted: boolean;
  onInspect(): void;
}

export function ThinkingBlock({ message, isRunning, isStandalone, isHighlighted, onInspect }: ThinkingBlockProps) {
  const { t } = useTranslation();
  const { subject, content, status } = message.content;
  const isActive = isRunning && status !== 'done';
  const [isOpen, setOpen] = useUnfolded(`thought:${message.id}`, false, isHighlighted);
  const following = useFollowEnd<HTMLDivElement>(isActive);
  const text = joinLines(subject, content).trimEnd();
  const idleKey = status === 'done' ? 'conversation.thinking.complete' : 'conversation.stream.activityLabel';
  const duration = isStandalone && formatThinkingTime([message.content], t);

  return (
    <div data-thinking-block data-running={isActive}>
      <Disclosure
        data-chat-disclosure
        data-thinking-row
        data-testid={isStandalone ? 'message-activity-toggle' : undefined}
        icon={isActive ? <StatusDot tone="info" isBusy /> : <Brain size={14} aria-hidden />}
        preview={thinkingPreviewLine(text, isActive)}
        suffix={duration && `· ${duration}`}
        isOpen={isOpen}
        onToggle={setOpen}
        onInspect={onInspect}
      >
        {t(isActive ? 'conversation.thinking.label' : idleKey)}
      </Disclosure>
      {isOpen && text && (
        <div className={clsx(card.branch, styles.thought)} {...following}>
          <MarkdownView streaming={isActive}>{text}</MarkdownView>
        </div>
      )}
    </div>
  );
}
