import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { PreviewTabMetadata } from '../../../../common/records/preview.ts';
import { getNamedPath, isAbsoluteUrl, resolveRelativePath } from '../../../state/files/document-addresses.ts';
import { makeProjectFileRef } from '../../../state/files/file-ref.ts';
import { isAbsolutePath, resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';

export type DocumentPlace = Pick<PreviewTabMetadata, 'file_path' | 'workspace' | 'fileRef'>;

interface ImageLoad {
  kind: 'fetch remote' | 'load project' | 'load local';
  key: string;
  /** Answers a data URL. */
  load(): Promise<string | null>;
}

/** How the backend gets a document's picture. Nothing for an address that the browser can use as it is. */
export function planImageLoad(src: string, { file_path, workspace, fileRef }: DocumentPlace): ImageLoad | undefined {
  const { fetchRemoteImage, readContent, getImageBase64 } = ipcBridge.fs;
  if (/^https?:/i.test(src))
    return { kind: 'fetch remote', key: src, load: () => fetchRemoteImage.invoke({ url: src }) };
  if (isAbsoluteUrl(src)) return undefined;

  const named = getNamedPath(src);
  if (fileRef?.kind === 'project' && !isAbsolutePath(named)) {
    const relativePath = resolveRelativePath(getFolder(fileRef.relative_path), named);
    const file = makeProjectFileRef(fileRef.pe_id, relativePath);
    const key = `project:${fileRef.pe_id}:${relativePath}`;
    return { kind: 'load project', key, load: () => readContent.invoke({ file, encoding: 'dataurl' }) };
  }
  const path = resolveWorkspaceFilePath(named, getFolder(file_path ?? ''));
  return { kind: 'load local', key: path, load: () => getImageBase64.invoke({ path, workspace }) };
}

function getFolder(path: string): string {
  return path.replaceAll('\\', '/').replace(/\/?[^/]*$/, '');
}
