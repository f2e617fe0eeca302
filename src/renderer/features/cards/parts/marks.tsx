/*
 * Draws a state as a dot, an icon, a label or a whole note. The tone goes out as a data attribute
 * on each of these marks, and ToneIcon, which Note uses, also picks its picture by it. Dot, icon
 * and cursor are hidden from screen readers, so a state shown by them needs words beside it.
 */
import { clsx } from 'clsx';
import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import type { ComponentProps, PropsWithChildren } from 'react';
import styles from './marks.module.css';

/** The small signs by which every card tells a state. */

export type Tone = 'neutral' | 'success' | 'info' | 'warning' | 'error';

/**
 * Neutral and info share a picture, so data-tone alone tells them apart.
 */
const ICONS = { neutral: Info, info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

export function StatusDot({ tone, isBusy = false }: { tone: Tone; isBusy?: boolean }) {
  return <span className={clsx(styles.mark, styles.dot, isBusy && styles.breathing)} data-tone={tone} aria-hidden />;
}

export function ToneIcon({ tone }: { tone: Tone }) {
  const Icon = ICONS[tone];
  return <Icon size={16} className={clsx(styles.mark, styles.icon)} data-tone={tone} aria-hidden />;
}

export function Label({ tone = 'neutral', ...spanProps }: { tone?: Tone } & ComponentProps<'span'>) {
  // The caller's props come last, so a className given here replaces the mark's own classes.
  return <span className={clsx(styles.mark, styles.label)} data-tone={tone} {...spanProps} />;
}

/** One sentence on how something went; a screen reader says it as it appears. */
export function Note({ tone, testId, children }: PropsWithChildren<{ tone: Tone; testId?: string }>) {
  return (
    <p className={styles.note} role={tone === 'error' ? 'alert' : 'status'} data-testid={testId}>
      <ToneIcon tone={tone} />
      <span>{children}</span>
    </p>
  );
}

export function StreamCursor() {
  return <span className={clsx(styles.cursor, styles.breathing)} data-stream-cursor aria-hidden />;
}
