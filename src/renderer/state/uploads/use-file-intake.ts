import { type DragEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/feedback.ts';
import { type DroppedFileInfo, processDroppedFiles } from './upload-file.ts';
import { usePasteService } from './use-paste-service.ts';

/** Uploads the files that are dropped on a composer or pasted into it. The result goes onto its panel. */
export function useFileIntake(conversationId: string | undefined, onUploaded: (files: DroppedFileInfo[]) => void) {
  const { t } = useTranslation();
  const [isFileDragging, setFileDragging] = useState(false);

  async function upload(files: File[], failureKey: string): Promise<void> {
    try {
      const uploaded = await processDroppedFiles(files, conversationId);
      if (uploaded.length > 0) onUploaded(uploaded);
    } catch (error) {
      console.error('Failed to process dropped files:', error);
      toast.error(t(failureKey));
    }
  }

  return {
    ...usePasteService((files) => void upload(files, 'common.fileAttach.failed')),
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
  };
}
