import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MediaJob, MediaRequest } from '../../../common/records/media.ts';
import { fieldsOf, parseJson, textOf, textsOf } from '../../../common/values.ts';
import { createStore, useStore } from '../../base/react/store.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';
import { nameOrder } from '../../base/transport/name-order.ts';
import { removeSentText, restoreToDraft } from '../composer/drafts.ts';
import { addReferences } from './composer/references.ts';
import { changeMediaDraft, getMediaDraft } from './draft.ts';

/** The names of the orders on their way, by their conversations. */
const leavingStore = createStore<Record<string, string | undefined>>({});

export const useIsOrdering = (conversationId: string) =>
  useStore(leavingStore, (leaving) => leaving[conversationId] !== undefined);

/** Orders what a conversation's composer holds, under a name that stays with the draft until the job is known. */
export async function orderMedia(conversationId: string, wish: MediaRequest): Promise<void> {
  const outgoing = nameOrder(wish, getMediaDraft(conversationId).outgoing);
  const { id } = outgoing;
  changeMediaDraft(conversationId, { outgoing });
  leavingStore.update((leaving) => ({ ...leaving, [conversationId]: id }));
  try {
    const job = unwrapBridgeResult(await ipcBridge.mediaStudio.generate.invoke({ ...wish, id, conversationId }));
    settleOrder(conversationId, [job]);
  } catch (error) {
    // Where the order is no longer leaving, the list of jobs has told that it arrived.
    if (leavingStore.get()[conversationId] === id) throw error;
  } finally {
    stopWaiting(conversationId, id);
  }
}

/** Takes out of the composer what is among the jobs. What was added to it meanwhile is for the next one. */
export function settleOrder(conversationId: string, jobs: readonly Pick<MediaJob, 'id'>[]): void {
  const { prompt, files, outgoing } = getMediaDraft(conversationId);
  if (!outgoing || !jobs.some(({ id }) => id === outgoing.id)) return;
  const sent = fieldsOf(parseJson(outgoing.request));
  const sentFiles = textsOf(sent.files);
  changeMediaDraft(conversationId, {
    prompt: removeSentText(prompt.trimStart(), textOf(sent.prompt) ?? ''),
    files: files.filter((path) => !sentFiles.includes(path)),
    takenFiles: [],
    outgoing: undefined,
  });
  stopWaiting(conversationId, outgoing.id);
}

/** Ahead of what the composer holds, since "Image1" in the words means the first of all references. */
export function bringBackOrder(conversationId: string, { prompt, files = [] }: MediaJob): void {
  // What is being ordered would stay behind these words, to be paid for again.
  if (leavingStore.get()[conversationId]) return;
  const former = getMediaDraft(conversationId);
  // After a double click the words are there already.
  if (!`${former.prompt}\n`.startsWith(`${prompt}\n`)) restoreToDraft(conversationId, { input: prompt, files: [] });
  changeMediaDraft(conversationId, { files });
  addReferences(conversationId, former.files);
}

function stopWaiting(conversationId: string, id: string): void {
  if (leavingStore.get()[conversationId] !== id) return;
  leavingStore.update((leaving) => ({ ...leaving, [conversationId]: undefined }));
}
