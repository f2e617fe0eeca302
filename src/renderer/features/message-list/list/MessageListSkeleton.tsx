import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import { getChatSurfaceWidthClass } from '../chat-surface.ts';
import styles from './MessageListSkeleton.module.css';

/** Widths in percent. The narrower bubbles are the user's. */
const BUBBLES = [
  { width: 100, lines: [72, 58, 64] },
  { width: 82, lines: [54, 48] },
  { width: 100, lines: [68, 76, 44] },
  { width: 100, lines: [46, 52] },
  { width: 78, lines: [60, 42, 36] },
  { width: 100, lines: [74, 62] },
  { width: 84, lines: [52, 66] },
  { width: 100, lines: [64, 56, 40] },
  { width: 80, lines: [58, 46] },
];

export function MessageListSkeleton() {
  const { t } = useTranslation();
  return (
    <div className={styles.skeleton} role="status" aria-label={t('common.loading')} data-testid="message-list-skeleton">
      {BUBBLES.map(({ width, lines }) => (
        <div key={lines.join()} className={clsx(getChatSurfaceWidthClass(), styles.row)}>
          <div className={styles.bubble} style={{ inlineSize: `${width}%` }}>
            {lines.map((line) => (
              <div key={line} className={styles.line} style={{ inlineSize: `${line}%` }} />
            ))}
          </div>
        </div>
      ))}
    </div>
  );
}
