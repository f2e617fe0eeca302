import { useStore } from '../../../base/react/store.ts';
import { FilePreview } from '../../../state/files/FilePreview.tsx';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { draftStore, removeFile } from './draft.ts';
import styles from './GuidInputCard.module.css';

export function AttachedFiles() {
  const paths = useStore(draftStore, (draft) => draft.files).map(getFileRefPath);
  if (paths.length === 0) return null;
  return (
    <div className={styles.files}>
      {paths.map((path) => (
        <FilePreview key={path} path={path} onRemove={() => removeFile(path)} />
      ))}
    </div>
  );
}
