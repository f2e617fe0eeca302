/*
 * Builds the entries for attaching files and hands on what else the device upload hook returns. In
 * the desktop app a single entry opens the file selector; elsewhere a second one opens the picker
 * of the user's own device.
 */
import { FolderOpen, Upload } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isDesktopApp } from '../../base/platform/platform.ts';
import type { DroppedFileInfo } from '../../state/uploads/upload-file.ts';
import { useDeviceUpload } from '../../state/uploads/use-device-upload.tsx';

export interface FileSources {
  conversationId: string;
  openFileSelector(): void;
  onLocalFilesAdded(files: DroppedFileInfo[]): void;
}

/** The ways to attach a file, for a menu or an action sheet. The caller renders `hiddenFileInput`. */
export function useLocalFileUploadEntries({ conversationId, openFileSelector, onLocalFilesAdded }: FileSources) {
  const { t } = useTranslation();
  // The picker is taken out because its entry calls it; the rest reaches the caller through the
  // spread in the result.
  const { openDevicePicker, ...upload } = useDeviceUpload(conversationId, onLocalFilesAdded);
  const fromHost = { icon: FolderOpen, label: t('common.fileAttach.addFiles'), onClick: openFileSelector };
  const fromDevice = { icon: Upload, label: t('common.fileAttach.myDevice'), onClick: openDevicePicker };
  const entries = isDesktopApp()
    ? [{ key: 'attach', ...fromHost }]
    : [
        { key: 'attach-host-files', ...fromHost },
        { key: 'attach-my-device', ...fromDevice },
      ];
  return { entries, ...upload };
}
