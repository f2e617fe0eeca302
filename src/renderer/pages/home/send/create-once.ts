import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import type { CreateConversationRequest } from '../../../../common/records/conversation.ts';
import { generateId } from '../../../base/values/id.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';

/** It may exist, though nobody was told. */
let unansweredId: string | undefined;

/** Resolves to its id. When only the answer is lost on the way, no second try leaves an empty conversation behind. */
export async function createConversationOnce(request: CreateConversationRequest): Promise<string> {
  if (unansweredId !== undefined) {
    // Should this fail too, an empty conversation stays in the list, where it can be deleted.
    ipcBridge.conversation.remove.invoke({ id: unansweredId }).catch(() => {});
    unansweredId = undefined;
  }
  const id = generateId(36);
  try {
    await ipcBridge.conversation.create.invoke({ ...request, id });
  } catch (error) {
    if (isBackendHttpError(error) && error.status < 500) throw error;
    unansweredId = id;
    if (!(await getConversationOrNull(id).catch(() => null))) throw error;
    unansweredId = undefined;
  }
  return id;
}
