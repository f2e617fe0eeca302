import type { ReactNode } from 'react';
import styles from './Status.module.css';

export type Tone = 'success' | 'warning' | 'danger' | 'neutral';

/** A coloured dot with its word. */
export function Status({ tone, children }: { tone: Tone; children: ReactNode }) {
  return (
    <span className={styles.status} data-tone={tone}>
      {children}
    </span>
  );
}

/** An agent's or a provider's own words about a failure, which may be many. */
export function FailureDetail({ text }: { text: string }) {
  return (
    <p className={styles.detail} dir="auto">
      {text}
    </p>
  );
}
