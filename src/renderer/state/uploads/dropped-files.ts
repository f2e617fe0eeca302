import { getHostApi } from '../../../common/host-interface.ts';
import type { DroppedFileInfo } from './upload-file.ts';

/** The files of a drop or a paste where they lie, without an upload. The path is empty where only a browser has them. */
export function getDroppedFiles(transfer: DataTransfer | null): Promise<DroppedFileInfo[]> {
  return Promise.all(
    [...(transfer?.files ?? [])].map(async (file) => {
      const { name, size, type, lastModified } = file;
      return { name, size, type, lastModified, path: (await getHostApi()?.getPathForFile?.(file)) ?? '' };
    }),
  );
}
