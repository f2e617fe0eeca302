import { CircleX } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { getFileRefPath, makeLocalFileRef } from '../../../state/files/file-ref.ts';
import { buildFileStreamUrl } from '../../../state/files/file-stream.ts';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import { adoptNewStamp } from '../../../state/preview-tabs/disk.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import {
  registerPreviewReloader,
  usePreviewToolbarExtras,
  useReloadOnReturn,
  type ViewerProps,
} from '../../../state/preview-tabs/viewer.ts';
import { Notice } from './notices.tsx';
import styles from './viewers.module.css';

/** Otherwise the browser's thumbnails take half the panel. */
const VIEWER_OPTIONS = '#navpanes=0&view=FitH';
const PDF_MARK_WITHIN_BYTES = 1024;

export function PdfPreview({ tab }: ViewerProps) {
  const [reloads, setReloads] = useState(0);
  const reload = useCallback(
    () => void adoptNewStamp(tab.id).then((isNew) => isNew || setReloads((count) => count + 1)),
    [tab.id],
  );
  useEffect(() => registerPreviewReloader(tab.id, reload), [tab.id, reload]);
  useReloadOnReturn(true, () => void adoptNewStamp(tab.id));
  const source = pdfSourceUrl(tab);
  if (!source) return <Failure textKey="preview.pdf.pathMissing" />;
  // Whoever opens the file again wants to see what has been written since.
  const key = `${reloads}:${tab.metadata?.lastModified}:${source}`;
  return <PdfFrame key={key} source={source} title={tab.title} onRetry={reload} />;
}

function PdfFrame({ source, title, onRetry }: { source: string; title: string; onRetry(): void }) {
  const { t } = useTranslation();
  const isOurs = source.startsWith('/') || source.startsWith(location.origin);
  const [phase, setPhase] = useState<'loading' | 'shown' | 'failed'>(isOurs ? 'loading' : 'shown');
  useReloadOnReturn(phase === 'failed', onRetry);
  const slot = usePreviewToolbarExtras();
  useEffect(() => {
    if (phase !== 'shown') return;
    const left = (
      <span className={styles.toolbarNote}>
        📄 {t('preview.pdf.title')} · {t('preview.readOnlyLabel')}
      </span>
    );
    slot?.setExtras({ left });
    return () => slot?.setExtras(null);
  }, [phase, slot, t]);

  // The file is asked, not its frame: a refusal is reported as loaded too, Firefox lets nobody look into its viewer,
  // and that of WebKit never says that it has loaded.
  useEffect(() => {
    if (!isOurs) return;
    const leaving = new AbortController();
    beginsAsPdf(source, leaving.signal).then(
      (isPdf) => setPhase(isPdf ? 'shown' : 'failed'),
      () => leaving.signal.aborted || setPhase('failed'),
    );
    return () => leaving.abort();
  }, [source, isOurs]);

  if (phase === 'failed') return <Failure textKey="preview.pdf.loadFailed" />;
  return (
    <>
      <iframe className={styles.frame} title={title} src={source + VIEWER_OPTIONS} />
      {phase === 'loading' && (
        <div className={styles.cover}>
          <LoadingState text={t('preview.loading')} />
        </div>
      )}
    </>
  );
}

/** The browser's viewer tells only the reader that a file is none, in a box that a narrow panel cuts off. */
async function beginsAsPdf(source: string, signal: AbortSignal): Promise<boolean> {
  const response = await fetch(source, { signal, headers: { range: `bytes=0-${PDF_MARK_WITHIN_BYTES - 1}` } });
  return response.ok && (await response.text()).includes('%PDF-');
}

function Failure({ textKey }: { textKey: 'preview.pdf.pathMissing' | 'preview.pdf.loadFailed' }) {
  const { t } = useTranslation();
  return (
    <Notice icon={CircleX} title={t(textKey)}>
      <p>{t('preview.pdf.unableDisplay')}</p>
    </Notice>
  );
}

/** The content may come from an agent, and a "javascript:" address would run in our origin. */
function pdfSourceUrl({ content, metadata: { fileRef, file_path, workspace } = {} }: PreviewTab): string {
  if (fileRef) return buildFileStreamUrl(fileRef, getLastSegment(getFileRefPath(fileRef)));
  if (/^(https?:|data:application\/pdf[;,])/i.test(content)) return content;
  return file_path ? buildFileStreamUrl(makeLocalFileRef(resolveWorkspaceFilePath(file_path, workspace))) : '';
}
