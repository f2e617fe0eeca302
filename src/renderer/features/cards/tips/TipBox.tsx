/*
 * The frame that tips and tool statuses share: an icon in the given tone beside a stack of
 * children, with an optional test id on the outer element.
 */
import { clsx } from 'clsx';
import type { PropsWithChildren } from 'react';
import card from '../parts/card.module.css';
import { type Tone, ToneIcon } from '../parts/marks.tsx';
import styles from './tips.module.css';

export function TipBox({ tone, testId, children }: PropsWithChildren<{ tone: Tone; testId?: string }>) {
  return (
    <div className={clsx(styles.box, 'conversation-error-tip')} data-testid={testId}>
      <ToneIcon tone={tone} />
      <div className={card.stack}>{children}</div>
    </div>
  );
}
