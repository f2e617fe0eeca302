import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { getReleaseNotes, type UpdateModalState } from '../state.ts';
import styles from './updates.module.css';

interface ReleaseLogProps {
  state: UpdateModalState;
  onOpenPage(): void;
  onClose(): void;
}

export function ReleaseLog({ state, onOpenPage, onClose }: ReleaseLogProps) {
  const { t } = useTranslation();
  return (
    <KestModal
      visible
      variant="standard"
      header={t('update.releaseLog')}
      footer={null}
      style={{ width: 560 }}
      focusable={{ trap: false }}
      onCancel={onClose}
    >
      <Notes state={state} onOpenPage={onOpenPage} />
    </KestModal>
  );
}

function Notes({ state, onOpenPage }: Omit<ReleaseLogProps, 'onClose'>) {
  const { t } = useTranslation();
  const notes = getReleaseNotes(state);
  if (state.releaseNotesStatus === 'failed') {
    return (
      <p className={styles.line}>
        {t('update.releaseNotesFailed')}
        {state.releasePageUrl && (
          <Button type="link" size="small" onClick={onOpenPage}>
            {t('update.viewRelease')}
          </Button>
        )}
      </p>
    );
  }
  if (state.releaseNotesStatus === 'loading' || !notes)
    return <p className={styles.line}>{t('update.releaseNotesLoading')}</p>;
  return <MarkdownView allowHtml>{notes}</MarkdownView>;
}
