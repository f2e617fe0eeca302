import { Code, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { removeDomSnippet } from '../../../state/preview-tabs/operations.ts';
import type { DomSnippet } from '../../../state/preview-tabs/tab.ts';
import styles from '../DraftAttachments.module.css';

/** The elements picked in an HTML preview, which go with the next message. */
export function SnippetChips({ snippets }: { snippets: readonly DomSnippet[] }) {
  const { t } = useTranslation();
  if (snippets.length === 0) return null;
  return (
    <div className={styles.chips}>
      {snippets.map(({ id, tag }) => (
        <span key={id} className={styles.folder}>
          <Code size={14} aria-hidden />
          <EllipsisText dir="ltr">{tag}</EllipsisText>
          <IconButton
            icon={X}
            size="small"
            label={`${t('common.remove')} ${tag}`}
            onClick={() => removeDomSnippet(id)}
          />
        </span>
      ))}
    </div>
  );
}
