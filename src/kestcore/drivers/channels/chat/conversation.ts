import { randomUUID } from 'node:crypto';
import { resolveChannelAssistant, resolveChannelModel } from '../../../../common/channel-assistant.ts';
import type { ChannelPlatformSettings } from '../../../../common/records/channel.ts';
import { toApiModelOptional } from '../../../../common/records/model.ts';
import { asksPerson, findAskingMode, findModeOption } from '../../../data/agents/modes.ts';
import { chooseFirstMode } from '../../../data/assistants/defaults.ts';
import { CATALOGUE } from '../catalogue.ts';
import type { ChannelContext } from '../parts.ts';
import type { UserRow } from '../store.ts';

/** The conversation of this user in this chat, ready for a message. What it throws is told in the chat. */
export async function openConversation(context: ChannelContext, user: UserRow, chatId: string): Promise<string> {
  const { assistants, conversations, store } = context;
  const { assistant, model } = chooseAssistant(context, store.readSettings(user.platform_type));
  const session = store.findSession(user.id, chatId);
  const former = session && conversations.getPlaced(session.conversation_id);
  const nowMs = Date.now();
  let id: string;

  if (session && former && !former.isArchived && former.conversation.assistant?.id === assistant.id) {
    id = session.conversation_id;
    const used = former.conversation.model;
    if (model && (model.provider_id !== used?.provider_id || model.model !== used.model)) {
      conversations.update(id, { model, name_source: 'auto', merge_extra: false });
    }
    store.saveSession({ ...session, last_activity: nowMs });
  } else {
    const request = {
      name: `${CATALOGUE[user.platform_type].name} · ${user.display_name || user.platform_user_id}`,
      assistant: {
        id: assistant.id,
        conversation_overrides: {
          permission: chooseFirstMode(assistants.get(assistant.id)),
          model: model?.model,
        },
      },
      model,
      extra: { source: user.platform_type, channel_chat_id: chatId },
    };
    // Who writes to the bot knows nothing of archives and assistants, and goes on with the files of the former chat.
    const besideId = session?.conversation_id;
    ({ id } = await conversations.create(request, { isUsersChoice: false, besideId }));
    store.saveSession({
      id: randomUUID(),
      user_id: user.id,
      chat_id: chatId,
      conversation_id: id,
      created_at: nowMs,
      last_activity: nowMs,
    });
  }
  await leaveUnattendedMode(context, id);
  return id;
}

function chooseAssistant({ assistants, providers }: ChannelContext, settings: ChannelPlatformSettings) {
  const { assistant } = resolveChannelAssistant(settings.assistant, assistants.list());
  if (!assistant) throw new Error('The assistant of this bot is no longer available. Its owner must choose another.');
  if (assistant.agent?.type !== 'kestrix') return { assistant };
  const { model: choice, hasBrokenSavedModel } = resolveChannelModel(settings.default_model, providers.list());
  const model = toApiModelOptional(choice);
  if (hasBrokenSavedModel) {
    throw new Error('The model of this bot is no longer available. Its owner must choose another.');
  }
  if (!model) throw new Error('This bot has no model yet. Its owner must add one in Orvel Rure.');
  return { assistant, model };
}

/** Somebody may have chosen a mode in which nobody is asked, and some agents have no other. */
async function leaveUnattendedMode({ sessions }: ChannelContext, id: string): Promise<void> {
  const mode = findModeOption((await sessions.ensure(id)).config_options);
  if (!mode || asksPerson(mode.current_value, mode)) return;
  const asking = findAskingMode(mode);
  if (!asking) throw new Error('This assistant never asks before it acts, so it cannot be used from a chat.');
  await sessions.setOption(id, mode.id, asking);
}
