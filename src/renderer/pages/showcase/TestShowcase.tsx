import { Copy, Inbox, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { Button, toast } from '../../base/kit/index.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { CurrentColorImage } from '../../base/widgets/CurrentColorImage.tsx';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { KestModal } from '../../base/widgets/KestModal.tsx';
import { KestScrollArea } from '../../base/widgets/KestScrollArea.tsx';
import { KestInlineSearchInput, KestSearchInput } from '../../base/widgets/KestSearchInput.tsx';
import { KestSelect } from '../../base/widgets/KestSelect.tsx';
import { KestSteps } from '../../base/widgets/KestSteps.tsx';
import { Page } from '../../base/widgets/Page.tsx';
import { EmptyState, FailedState, LoadingState, Skeleton } from '../../base/widgets/states.tsx';
import { WorkspaceFolderPicker } from '../../features/workspace-picker/WorkspaceFolderPicker.tsx';
import styles from './TestShowcase.module.css';

// The page is for those who make widgets and themes, so its sample texts are not translated.
const NAMES = ['One', 'Two', 'Three'];
const OPTIONS = NAMES.map((name) => ({ value: name, label: name }));
const STEPS = NAMES.map((title) => ({ title }));
const LONG_TEXT = 'A text that is much too long for the room that it has. '.repeat(16);

const ExplorerSample = lazyView(() => import('./ExplorerSample.tsx'), 'ExplorerSample');

/** With `?project=`, and perhaps `&conversation=`, the explorer of that project. */
export function TestShowcase() {
  const [query] = useSearchParams();
  const projectId = query.get('project');
  if (!projectId) return <WidgetSamples />;
  return (
    <LazyBoundary>
      <ExplorerSample projectId={projectId} conversationId={query.get('conversation')} />
    </LazyBoundary>
  );
}

/** One sample of each house widget, to look at under a theme, a language or a font size. */
function WidgetSamples() {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const [folder, setFolder] = useState('');
  const search = { value: query, onChange: setQuery, placeholder: t('conversation.historySearch.shortTitle') };

  return (
    <Page title="Components">
      <Sample name="KestModal">
        <ModalSample variant="standard" />
        <ModalSample variant="plain" />
      </Sample>
      <Sample name="KestSelect">
        <SelectSample />
      </Sample>
      <Sample name="KestSteps">
        <KestSteps className={styles.wide} current={1} items={STEPS} />
      </Sample>
      <Sample name="KestSearchInput, KestInlineSearchInput">
        <KestSearchInput className={styles.field} {...search} />
        <KestInlineSearchInput className={styles.field} {...search} />
      </Sample>
      <Sample name="WorkspaceFolderPicker">
        <div className={styles.field}>
          <WorkspaceFolderPicker
            value={folder}
            onChange={setFolder}
            placeholder={t('fileSelection.pleaseSelectDirectory')}
            recentLabel={t('conversation.history.recents')}
            chooseDifferentLabel={t('team.create.chooseDifferentFolder')}
          />
        </div>
      </Sample>
      <Sample name="KestScrollArea">
        <KestScrollArea className={styles.scrolling} tabIndex={0}>
          {LONG_TEXT}
        </KestScrollArea>
      </Sample>
      <Sample name="EllipsisText">
        <EllipsisText>{LONG_TEXT}</EllipsisText>
      </Sample>
      <Sample name="CurrentColorImage">
        <CurrentColorImage className={styles.logo} src="/api/assets/logos/brand/kest.svg" alt="Logo" />
      </Sample>
      <Sample name="IconButton">
        <IconButton icon={Copy} label={t('common.copy')} onClick={() => toast.success('A toast')} />
        <IconButton icon={Trash2} label={t('common.delete')} isDanger onClick={() => toast.error('A toast')} />
        <IconButton icon={Copy} label={t('common.loading')} isBusy />
      </Sample>
      <Sample name="LoadingState, EmptyState, FailedState, Skeleton">
        <LoadingState text={t('common.loading')} />
        <EmptyState icon={Inbox} text={t('fileSelection.webFsPicker.empty')} />
        <FailedState onRetry={() => toast.info('A toast')} />
        <Skeleton className={styles.wide} />
      </Sample>
    </Page>
  );
}

function Sample({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section>
      <h2 className={styles.name}>{name}</h2>
      <div className={styles.sample}>{children}</div>
    </section>
  );
}

function SelectSample() {
  return <KestSelect className={styles.field} aria-label="Sample" defaultValue="One" options={OPTIONS} />;
}

function ModalSample({ variant }: { variant: 'standard' | 'plain' }) {
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>{variant}</Button>
      <KestModal visible={isOpen} variant={variant} size="small" title={variant} onOk={close} onCancel={close}>
        <SelectSample />
      </KestModal>
    </>
  );
}
