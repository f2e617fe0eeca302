import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/feedback.ts';
import { buildPastedImageName, getExtensionWithDot, SUPPORTED_FILE_EXTENSIONS } from '../files/file-names.ts';
import { type DroppedFileInfo, processDroppedFiles } from './upload-file.ts';

/** Uploads the files that are dropped on a composer or pasted into it. The result goes onto its panel. */
export function useFileIntake(conversationId: string | undefined, onUploaded: (files: DroppedFileInfo[]) => void) {
  const { t } = useTranslation();
  const [isFileDragging, setFileDragging] = useState(false);

  async function upload(files: File[], failureKey: string): Promise<void> {
    try {
      onUploaded(await processDroppedFiles(files, conversationId));
    } catch {
      toast.error(t(failureKey));
    }
  }

  return {
    'data-dragging': isFileDragging || undefined,
    onDragOver(event: DragEvent): void {
      if (!event.dataTransfer.types.includes('Files')) return;
      event.preventDefault();
      setFileDragging(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setFileDragging(false);
    },
    onDrop(event: DragEvent): void {
      setFileDragging(false);
      if (event.dataTransfer.files.length === 0) return;
      event.preventDefault();
      void upload([...event.dataTransfer.files], 'conversation.workspace.dragFailed');
    },
    onPaste(event: ClipboardEvent): void {
      const files = [...event.clipboardData.files].map(withName).filter(isSupported);
      if (files.length === 0) return;
      event.preventDefault();
      void upload(files, 'common.fileAttach.failed');
    },
  };
}

function isSupported({ name }: File): boolean {
  return SUPPORTED_FILE_EXTENSIONS.includes(getExtensionWithDot(name));
}

function withName(file: File, index: number): File {
  return new File([file], buildPastedImageName(file, index), { type: file.type });
}
