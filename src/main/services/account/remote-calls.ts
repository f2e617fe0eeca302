/*
 * Passes a browser's provider call to the local bridge, after holding the files it names to a few
 * folders of the account and the conversation's workspace.
 */
import { basename, join } from 'node:path';
import { z } from 'zod';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { bridge } from '../../../common/bridge/bridge.ts';
import { ACCOUNTS_FOLDER } from '../../../common/managed-account.ts';
import { errorMessage, isRecord } from '../../../common/values.ts';
import { confine } from './confinement.ts';
import { STUDIO_FOLDER } from './studio.ts';

const filesSchema = z.object({ files: z.array(z.string()), conversationId: z.string().optional() });

/** Runs a provider for a paired browser, whose media calls must not make the host read just any file. */
export async function invokeForBrowser(root: string, workRoot: string, name: string, data: unknown): Promise<unknown> {
  // A call without `files` goes on unchanged.
  if (!isRecord(data) || data.files === undefined) return bridge.invokeLocal(name, data);
  const { files, conversationId: id } = filesSchema.parse(data);
  // The browser names only the conversation; the folder comes from the host's own record. Without
  // one, just the three account folders remain.
  const workspace = id && (await ipcBridge.conversation.get.invoke({ id }))?.extra.workspace;
  const folders = [
    join(root, STUDIO_FOLDER, 'assets'),
    join(root, STUDIO_FOLDER, 'results'),
    join(workRoot, ACCOUNTS_FOLDER, basename(root), 'uploads'),
    ...(workspace ? [workspace] : []),
  ];
  // The provider gets the paths that `confine` gives back, not those sent. Only a refusal by
  // `confine` becomes an `ok: false` answer; a failure of the provider itself still rejects.
  return confine(files, folders).then(
    (found) => bridge.invokeLocal(name, { ...data, files: found }),
    (error: unknown) => ({ ok: false, error: errorMessage(error) }),
  );
}
