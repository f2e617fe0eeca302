import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';

/** An address that the browser can load. A path may lie outside the workspace: agents keep a folder of their own. */
export async function resolveImageSource(image: string, workspace: string | undefined): Promise<string> {
  if (/^(data|https?):/.test(image)) return image;
  const source = await ipcBridge.fs.getImageBase64.invoke({ path: resolveWorkspaceFilePath(image, workspace) });
  if (!source) throw new Error('Image file not found');
  return source;
}
