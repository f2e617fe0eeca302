import type { MediaKind, MediaRequest } from '../../../../common/records/media.ts';
import { conversationPath, navigateFromHere } from '../../../base/navigation/navigation.ts';
import { moveDraftIntoConversation } from '../../../features/media-composer/move-draft.ts';
import { orderMedia } from '../../../features/media-composer/order.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { listAutoSkills } from '../../../state/skills/available-skills.ts';
import { draftStore, EMPTY_DRAFT } from '../composer/draft.ts';
import { createConversationOnce } from './create-once.ts';
import type { NewConversation } from './create-request.ts';

const MAX_NAME_LENGTH = 60;

/** Makes the conversation, opens it, and orders its first job, whose words wait there until it has arrived. */
export async function createMediaConversation(
  { assistantId, locale, skills }: Pick<NewConversation, 'assistantId' | 'locale' | 'skills'>,
  kind: MediaKind,
  request: MediaRequest,
): Promise<void> {
  const navigate = navigateFromHere();
  const { dir } = draftStore.get();
  const conversation_overrides = { skill_ids: [], disabled_builtin_skill_ids: listAutoSkills(skills), mcp_ids: [] };
  const { id } = await createConversationOnce({
    name: request.prompt.slice(0, MAX_NAME_LENGTH),
    assistant: { id: assistantId, locale, conversation_overrides },
    extra: { workspace: dir, custom_workspace: dir !== '', media_studio: { kind } },
  });
  moveDraftIntoConversation(kind, id);
  draftStore.set(EMPTY_DRAFT);
  eventBus.emit('chat.history.refresh');
  navigate(conversationPath(id));
  await orderMedia(id, request);
}
