import type { ComponentProps } from 'react';
import styles from './Badge.module.css';

export type BadgeTone = 'success' | 'warning' | 'info';

/** A word or two about the thing that it stands beside. */
export function Badge({ tone, ...span }: Omit<ComponentProps<'span'>, 'className'> & { tone?: BadgeTone }) {
  return <span className={styles.badge} data-tone={tone} {...span} />;
}
