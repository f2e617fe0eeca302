/*
 * Draws what stands in for a file that has no viewer or can't be read: missing, a folder, too
 * large or of an unsupported format. The views take their facts from the tab's metadata and fill
 * one shared `Notice` with an icon, a title and, where something can be done, buttons.
 */
import { FileQuestion, FileWarning, FileX, Folder, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Button, toast } from '../../../base/kit/index.ts';
import { formatFileSize } from '../../../base/language/format.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { openLinkedFile } from '../../../state/preview-tabs/open-file.ts';
import { previewErrorMessageKey } from '../../../state/preview-tabs/read-file.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { type FolderTool, TOOL_ICONS, useFolderTools } from '../../explorer/folder-tools.ts';
import { openInSystem } from '../panel/file-actions.ts';
import { formatSizeBeyondThreshold } from '../panel/tab-rules.ts';
import styles from './viewers.module.css';

/** In the place of a file that can't be shown. */
export function Notice({ icon: Icon, title, children }: { icon: LucideIcon; title: string; children?: ReactNode }) {
  // The `status` role lets a screen reader announce the notice politely, without moving the focus.
  return (
    <div className={styles.notice} role="status">
      <Icon size={24} aria-hidden />
      <h3>{title}</h3>
      {children}
    </div>
  );
}

export function MissingFileView(props: ViewerProps) {
  const { t } = useTranslation();
  // Without a recorded reason the file counts as not found. Taking `readFailure` out of the rest
  // also keeps the old reason out of the metadata that the retry button hands to `openLinkedFile`.
  const { file_path: path, fileRef, readFailure = 'not_found', ...metadata } = props.tab.metadata ?? {};
  if (readFailure === 'folder' && path) return <FolderView path={path} />;
  // A folder gets this far only without a path. There is nothing to open then, so it is worded
  // like a missing file.
  const isMissing = readFailure === 'not_found' || readFailure === 'folder';
  return (
    <Notice
      icon={isMissing ? FileX : FileWarning}
      title={t(isMissing ? 'preview.missingFile.title' : previewErrorMessageKey(readFailure))}
    >
      <p dir="auto">{path || t('preview.errors.missingFilePath')}</p>
      {fileRef && (
        <Button onClick={() => openLinkedFile({ ...metadata, fileRef, file_path: path }, { replace: true })}>
          {t('common.retry')}
        </Button>
      )}
      {/* No page may follow a "file:" address, and a visitor's browser is on another machine. */}
      {path && isDesktopApp() && (
        <Button type="link" onClick={() => openInSystem(props.tab)}>
          {t('preview.missingFile.openInNewTab')}
        </Button>
      )}
    </Notice>
  );
}

function FolderView({ path }: { path: string }) {
  const { t } = useTranslation();
  // The buttons below follow this list, and each tool's name also selects its icon and its
  // translated label.
  const tools = useFolderTools();

  function open(tool: FolderTool): void {
    // The call isn't awaited, so its rejection has to be caught here: the console gets the error
    // itself, the user a general message.
    ipcBridge.shell.openFolderWith.invoke({ folder_path: path, tool }).catch((error: unknown) => {
      console.error(`[preview] A folder could not be opened with ${tool}:`, error);
      toast.error(t('preview.openInSystemFailed'));
    });
  }

  return (
    <Notice icon={Folder} title={t('common.folder')}>
      <p dir="auto">{path}</p>
      <div className={styles.choices}>
        {tools.map((tool) => {
          // JSX takes a lowercase tag for an HTML element, so the icon needs a capitalised name
          // before it can be drawn.
          const Icon = TOOL_ICONS[tool];
          return (
            <Button key={tool} icon={<Icon size={16} aria-hidden />} onClick={() => open(tool)}>
              {t(`conversation.workspace.openWith.${tool}`)}
            </Button>
          );
        })}
      </div>
    </Notice>
  );
}

export function TooLargeView({ tab }: ViewerProps) {
  const { t, i18n } = useTranslation();
  const { sizeBytes = 0, thresholdBytes = 0 } = tab.metadata ?? {};
  // The number of fraction digits stays open, because `formatSizeBeyondThreshold` is given the
  // formatter itself, while the threshold is written with two.
  const format = (bytes: number, fractionDigits: number) => formatFileSize(bytes, fractionDigits, i18n.language);
  const size = formatSizeBeyondThreshold(sizeBytes, thresholdBytes, format);
  return (
    <Notice icon={FileWarning} title={t('preview.oversized.title')}>
      <p>{t('preview.oversized.detail', { size, threshold: format(thresholdBytes, 2) })}</p>
    </Notice>
  );
}

export function UnsupportedView({ tab }: ViewerProps) {
  const { t } = useTranslation();
  // The format is the tab's language in capitals, so `psd` reads `PSD`; without one the text gets
  // an empty format.
  return (
    <Notice icon={FileQuestion} title={t('preview.unsupported.title')}>
      <p>{t('preview.unsupported.detail', { format: tab.metadata?.language?.toUpperCase() ?? '' })}</p>
    </Notice>
  );
}
