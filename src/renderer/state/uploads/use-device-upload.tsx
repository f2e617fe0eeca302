import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/index.ts';
import { type DroppedFileInfo, processDroppedFiles } from './upload-file.ts';

/** Uploads files from the device that shows the page. The caller renders `hiddenFileInput`. */
export function useDeviceUpload(conversationId: string | undefined, onUploaded: (files: DroppedFileInfo[]) => void) {
  const { t } = useTranslation();
  const inputRef = useRef<HTMLInputElement>(null);
  const [isUploading, setUploading] = useState(false);

  async function upload(input: HTMLInputElement): Promise<void> {
    const files = [...(input.files ?? [])];
    // Choosing the same file again would be no change.
    input.value = '';
    setUploading(true);
    try {
      const stored = await processDroppedFiles(files, conversationId);
      if (stored.length > 0) onUploaded(stored);
    } catch {
      toast.error(t('common.fileAttach.failed'));
    } finally {
      setUploading(false);
    }
  }

  return {
    isUploading,
    openDevicePicker: () => inputRef.current?.click(),
    hiddenFileInput: <input ref={inputRef} type="file" multiple hidden onChange={(event) => upload(event.target)} />,
  };
}
