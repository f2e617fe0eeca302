import type { MediaKind, MediaRequest } from '../../../../common/records/media.ts';
import { conversationPath, globalNavigate } from '../../../base/navigation/navigation.ts';
import { updateSendBoxDraft } from '../../../features/composer/drafts.ts';
import { orderMedia } from '../../../features/media-composer/order.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { listAutoSkills } from '../../../state/skills/available-skills.ts';
import { beginChat, type NewChat, renewChat } from '../new-chats.ts';
import type { NewConversation } from './create-request.ts';
import { createUnder, isAwaited } from './send-chat.ts';

const MAX_NAME_LENGTH = 60;

type Choices = Pick<NewConversation, 'assistantId' | 'locale' | 'skills'>;

/** Makes the conversation, opens it, and orders its first job, whose words wait there until it has arrived. */
export async function createMediaConversation(
  chat: NewChat,
  choices: Choices,
  kind: MediaKind,
  request: MediaRequest,
): Promise<void> {
  const { id, dir } = chat;
  const { assistantId, locale, skills } = choices;
  const conversation_overrides = { skill_ids: [], disabled_builtin_skill_ids: listAutoSkills(skills), mcp_ids: [] };
  const conversation = await createUnder(id, {
    name: request.prompt.slice(0, MAX_NAME_LENGTH),
    assistant: { id: assistantId, locale, conversation_overrides },
    extra: { workspace: dir, custom_workspace: dir !== '', media_studio: { kind } },
  });
  if (conversation === 'taken') return createMediaConversation(renewChat(chat), choices, kind, request);
  beginChat(id);
  // The studio has copies of them.
  updateSendBoxDraft(id, () => ({ atPath: [], uploadFile: [] }));
  eventBus.emit('chat.history.refresh');
  if (isAwaited(chat)) globalNavigate(conversationPath(id));
  await orderMedia(id, request);
}
