import { TextQuote, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { findDirection } from '../../../base/values/text.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './QuoteCard.module.css';

export function QuoteCard({ content, onRemove }: { content: string; onRemove(): void }) {
  const { t } = useTranslation();
  return (
    <div className={styles.card}>
      <TextQuote size={16} className={styles.icon} aria-hidden />
      <blockquote dir={findDirection(content)} className={styles.content}>
        {content}
      </blockquote>
      <IconButton icon={X} size="small" label={t('common.close')} onClick={onRemove} />
    </div>
  );
}
