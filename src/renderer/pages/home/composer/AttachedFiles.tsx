import { removeDraftAttachments, useSendBoxDraft } from '../../../features/composer/drafts.ts';
import { mergeSendFileRefs } from '../../../features/composer/send-files.ts';
import { FilePreview } from '../../../state/files/FilePreview.tsx';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import styles from './GuidInputCard.module.css';

export function AttachedFiles({ chatId }: { chatId: string }) {
  const { atPath, uploadFile } = useSendBoxDraft(chatId);
  const paths = mergeSendFileRefs(uploadFile, atPath).map(getFileRefPath);
  if (paths.length === 0) return null;
  return (
    <div className={styles.files}>
      {paths.map((path) => (
        <FilePreview
          key={path}
          path={path}
          onRemove={() => removeDraftAttachments(chatId, { atPath: [path], uploadFile: [path] })}
        />
      ))}
    </div>
  );
}
