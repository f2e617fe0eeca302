/*
 * Draws a small ring button whose arc shows how full the context window is, and opens a card of
 * worded lines on hover or focus. The same lines serve twice, since the first also labels the
 * button. Without token usage nothing is drawn.
 */
import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import { Popover } from '../../../base/kit/index.ts';
import styles from './ContextUsageIndicator.module.css';
import type { SessionUsage } from './token-usage.ts';
import { describeUsage, getUsageLevel } from './wording.ts';

const SIZE_PX = 14;
const STROKE_PX = 1.5;
/**
 * The radius is (14 - 1.5) / 2 = 6.25, so the stroke's outer edge just meets the box and is not
 * cut off.
 */
const RING = { cx: SIZE_PX / 2, cy: SIZE_PX / 2, r: (SIZE_PX - STROKE_PX) / 2, strokeWidth: STROKE_PX };

/** A ring that fills with the agent's context window. */
export function ContextUsageIndicator({ tokenUsage, contextLimit }: SessionUsage) {
  const { t, i18n } = useTranslation();
  if (!tokenUsage) return null;
  const lines = describeUsage(tokenUsage, contextLimit, t, i18n.language);
  // A missing limit leaves only the bare track. With 50 of 200 tokens the share is 0.25 and the
  // dash offset 0.75; a share above 1 is held at a full ring.
  const share = contextLimit ? tokenUsage.total_tokens / contextLimit : undefined;

  const card = (
    <div className={clsx('context-usage-popover', styles.card)}>
      {lines.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
  return (
    <Popover content={card} placement="top" trigger={['hover', 'focus']} arrow={false}>
      <button type="button" className={clsx('context-usage-indicator', styles.box)} aria-label={lines[0]}>
        <svg width={SIZE_PX} height={SIZE_PX} className={styles.ring} aria-hidden="true">
          <circle {...RING} className={styles.track} />
          {share !== undefined && (
            <circle
              {...RING}
              className={styles.arc}
              data-level={getUsageLevel(share)}
              pathLength={1}
              strokeDasharray={1}
              strokeDashoffset={Math.max(1 - share, 0)}
            />
          )}
        </svg>
      </button>
    </Popover>
  );
}
