import type { FileRef } from '../../../common/records/file.ts';
import { getLastSegment } from '../../state/files/file-names.ts';
import { dedupeFileRefs, getFileRefPath, makeUploadFileRef } from '../../state/files/file-ref.ts';
import type { SelectedFile, SelectedFileItem } from '../../state/files/selected-file.ts';

/** The files of a send, from the two lists of a draft. */
export function mergeSendFileRefs(uploadPaths: readonly string[], atPath: readonly SelectedFileItem[]): FileRef[] {
  return dedupeFileRefs([...uploadPaths, ...atPath].flatMap(toFileRefs));
}

/** The way back, for a message that returns to the composer. */
export function splitChatFileRefs(refs: readonly FileRef[]): { uploadFiles: string[]; atPath: SelectedFile[] } {
  return {
    uploadFiles: refs.filter(({ kind }) => kind === 'upload').map(getFileRefPath),
    atPath: refs.filter(({ kind }) => kind !== 'upload').map(toSelectedFile),
  };
}

function toFileRefs(item: SelectedFileItem): FileRef[] {
  if (typeof item === 'string') return item ? [makeUploadFileRef(item)] : [];
  return item.chatRef ? [item.chatRef] : toFileRefs(item.path);
}

function toSelectedFile(chatRef: FileRef): SelectedFile {
  const path = getFileRefPath(chatRef);
  return { path, name: getLastSegment(path) || path, isFile: true, chatRef };
}
