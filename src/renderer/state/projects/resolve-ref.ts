import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../common/records/file.ts';

/** A local path inside one of the project's folders as a reference to the project, which can be watched. */
export async function resolveProjectFileRef(file: FileRef, projectId: string | null | undefined): Promise<FileRef> {
  if (!projectId || file.kind !== 'local') return file;
  try {
    return (await ipcBridge.project.resolveRef.invoke({ project_id: projectId, file })).file;
  } catch {
    // The file still opens by its path.
    return file;
  }
}
