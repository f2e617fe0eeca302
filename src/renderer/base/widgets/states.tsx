import { clsx } from 'clsx';
import { CircleAlert, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../kit/index.ts';
import { getErrorMessage } from '../values/error-message.ts';
import { Spinner } from './Spinner.tsx';
import styles from './states.module.css';

/** What a view shows while it has no content. Each fills its parent and centres itself. */

/** Unseen for the first 200 ms, so that a quick load does not flicker. */
export function LoadingState({ text }: { text?: string }) {
  const { t } = useTranslation();
  return (
    <div className={clsx(styles.state, styles.delayed)} role="status" aria-label={text ?? t('common.loading')}>
      <Spinner size={20} />
      {text && <p>{text}</p>}
    </div>
  );
}

/** Keeps the place of rows that are on their way. Unseen for the first 200 ms. */
export function Skeleton({ rows = 3, className }: { rows?: number; className?: string }) {
  const { t } = useTranslation();
  return (
    <div className={clsx(styles.delayed, className)} role="status" aria-label={t('common.loading')}>
      {Array.from({ length: rows }, (_, row) => row).map((row) => (
        <div key={row} className={styles.row} />
      ))}
    </div>
  );
}

interface EmptyStateProps {
  /** One sentence. */
  text: ReactNode;
  icon?: LucideIcon;
  /** The way on, such as a button. */
  children?: ReactNode;
}

export function EmptyState({ text, icon: Icon, children }: EmptyStateProps) {
  return (
    <div className={styles.state}>
      {Icon && <Icon size={24} aria-hidden />}
      <p>{text}</p>
      {children}
    </div>
  );
}

interface FailedStateProps {
  /** What failed, in words. */
  title?: string;
  error?: unknown;
  onRetry?: () => void;
  /** What `onRetry` does, when it isn't "Retry". */
  retryText?: string;
}

export function FailedState({ title, error, onRetry, retryText }: FailedStateProps) {
  const { t } = useTranslation();
  const detail = getErrorMessage(error);
  return (
    <div className={styles.state} role="alert">
      <CircleAlert size={24} className={styles.alert} aria-hidden />
      <p className={styles.title}>{title ?? t('common.error')}</p>
      {detail && (
        <p className={styles.detail} dir="auto">
          {detail}
        </p>
      )}
      {onRetry && <Button onClick={() => onRetry()}>{retryText ?? t('common.retry')}</Button>}
    </div>
  );
}
