/*
 * Shows an office document through a server that the backend starts for it. The outer component
 * checks that the tab names a file and counts attempts; the inner one runs a single attempt and
 * draws its phase: loading, installing, the frame, or a failure notice. Retry button, reconnect,
 * registered reloader, lost frame and return to a failed tab all raise the same counter, which
 * replaces the inner component.
 */
import { CircleAlert } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { OfficeDocumentType } from '../../../../common/records/office.ts';
import { Button } from '../../../base/kit/index.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { clearTabUpdate } from '../../../state/preview-tabs/operations.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { registerPreviewReloader, useReloadOnReturn } from '../../../state/preview-tabs/viewer.ts';
import { Notice } from './notices.tsx';
import { OfficeFrame } from './office/OfficeFrame.tsx';
import { useOfficePreview } from './office/use-office-preview.ts';

const OFFICE_PREVIEW_TITLES = { ppt: 'PPT Preview', word: 'Word Preview', excel: 'Excel Preview' };
/**
 * These are prefixes, completed by `text` in `Attempt`: for `word`, `loading` becomes
 * `preview.word.watch.loading`.
 */
const OFFICE_PREVIEW_MESSAGE_KEYS = { ppt: 'preview.ppt', word: 'preview.word.watch', excel: 'preview.excel.watch' };
const QUIREVO_ERROR_MESSAGE_KEYS: Record<string, string> = {
  QUIREVO_NOT_FOUND: 'preview.office.errors.quirevoNotFound',
  QUIREVO_INSTALL_FAILED: 'preview.office.errors.installFailed',
  QUIREVO_PORT_TIMEOUT: 'preview.office.errors.portTimeout',
  QUIREVO_START_FAILED: 'preview.office.errors.startFailed',
  PATH_OUTSIDE_SANDBOX: 'preview.office.errors.outsideSandbox',
  FILE_NOT_FOUND: 'conversation.workspace.preview.errors.notFound',
};
/** What draws the documents comes with the application's packages. */
const QUIREVO_INSTALL_COMMAND = 'npm install';

interface OfficeDocumentPreviewProps {
  docType: OfficeDocumentType;
  tab: PreviewTab;
}

/** A Word, PowerPoint or Excel file, drawn again whenever it changes. */
export function OfficeDocumentPreview({ docType, tab }: OfficeDocumentPreviewProps) {
  const { t } = useTranslation();
  const [attempt, setAttempt] = useState(0);
  // The updater form needs no current count, so the callback stays the same and the two effects
  // below don't subscribe again after each attempt.
  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  // The server may have gone with its backend.
  useEffect(() => ipcBridge.realtime.reconnected.on(retry), [retry]);
  useEffect(() => registerPreviewReloader(tab.id, retry), [tab.id, retry]);

  const { fileRef, file_path, workspace } = tab.metadata ?? {};
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (!fileRef && !file_path) return <Notice icon={CircleAlert} title={t('preview.errors.missingFilePath')} />;
  // A changed key mounts a new `Attempt`, which stops the old run and begins again at `starting`.
  // The place belongs in the key because `useOfficePreview` reads it only when its effect runs,
  // and that depends on `docType` alone: without it, a tab given another path would keep showing
  // the old document.
  return (
    <Attempt
      key={JSON.stringify([attempt, fileRef, file_path, workspace])}
      docType={docType}
      tab={tab}
      onRetry={retry}
    />
  );
}

function Attempt({ docType, tab, onRetry }: OfficeDocumentPreviewProps & { onRetry(): void }) {
  const { t } = useTranslation();
  const run = useOfficePreview(docType, tab.metadata ?? {});
  // Only a failed run is tried again on return; one that is loading or shown is left alone.
  useReloadOnReturn(run.phase === 'failed', onRetry);
  const text = (name: string) => t(`${OFFICE_PREVIEW_MESSAGE_KEYS[docType]}.${name}`);

  if (run.phase === 'shown') {
    const title = OFFICE_PREVIEW_TITLES[docType];
    return (
      <OfficeFrame
        url={run.url}
        title={title}
        loadingText={text('loading')}
        onDrawn={() => clearTabUpdate(tab.id)}
        onLost={onRetry}
      />
    );
  }
  if (run.phase !== 'failed')
    return <LoadingState text={text(run.phase === 'installing' ? 'installing' : 'loading')} />;

  // A known code gives a translated title. Otherwise the error's own message is shown, and if that
  // is missing or empty, the general text for this kind of document.
  const messageKey = QUIREVO_ERROR_MESSAGE_KEYS[run.code ?? ''];
  // Both codes bring up the install command and the retry button. A port timeout gets the button
  // without the command, and `FILE_NOT_FOUND` gets neither.
  const isNotInstalled = run.code === 'QUIREVO_NOT_FOUND' || run.code === 'QUIREVO_INSTALL_FAILED';
  return (
    <Notice icon={CircleAlert} title={messageKey ? t(messageKey) : run.message || text('startFailed')}>
      {isNotInstalled && !isDesktopApp() && <p>{t('preview.office.serverInstall.hint')}</p>}
      {isNotInstalled && <code>{QUIREVO_INSTALL_COMMAND}</code>}
      {(isNotInstalled || run.code === 'QUIREVO_PORT_TIMEOUT') && (
        <Button type="primary" onClick={onRetry}>
          {t('common.retry')}
        </Button>
      )}
    </Notice>
  );
}
