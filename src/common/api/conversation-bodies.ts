import type { Conversation, ConversationUpdates, CreateConversationRequest } from '../records/conversation.ts';
import { isManagedProviderId, toApiModelOptional } from '../records/model.ts';

export interface UpdateConversationRequest {
  id: string;
  updates: ConversationUpdates;
  /** The given `extra` is merged into the stored one, not put in its place. */
  merge_extra?: boolean;
}

export function buildCreateConversationBody(request: CreateConversationRequest) {
  const { type, id, name, assistant, extra, model } = request;
  // An ACP agent chooses among its own models.
  const hasOwnModels = type === 'acp' && !isManagedCodex(request);
  return {
    // The backend takes the kind of agent from the assistant.
    type: assistant ? undefined : type,
    id,
    name,
    assistant,
    extra,
    model: hasOwnModels ? undefined : toApiModelOptional(model),
  };
}

export function buildCloneBody({ conversation }: { conversation: Conversation }) {
  const { type, model } = conversation;
  const takesModel = type === 'kestrix' || (type === 'acp' && isManagedCodex(conversation));
  return { conversation: { ...conversation, model: takesModel ? toApiModelOptional(model) : undefined } };
}

export function buildUpdateBody({ updates, merge_extra }: UpdateConversationRequest) {
  return { ...updates, model: toApiModelOptional(updates.model), merge_extra };
}

function isManagedCodex({ extra, model }: Pick<CreateConversationRequest, 'extra' | 'model'>): boolean {
  return extra?.backend === 'codex' && isManagedProviderId(model?.id);
}
