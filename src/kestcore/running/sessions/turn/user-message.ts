import { randomUUID } from 'node:crypto';
import type { ApiConversation, SendMessageRequest } from '../../../../common/records/conversation.ts';
import type { CronTriggerMeta, TextMessageStatus, UserMessageCreated } from '../../../../common/records/message.ts';
import { withoutSelectedSkills } from '../../../../common/selected-skills.ts';
import { ApiError, findDiskFailure } from '../../../base/errors.ts';
import { FILES_MARKER } from '../../../data/messages/service.ts';
import type { SessionContext } from '../context.ts';
import type { Origin } from '../doors.ts';

interface Sender {
  id: string;
  name: string;
  workspace: string;
}

export type Draft = Pick<
  SendMessageRequest,
  'files' | 'sessions' | 'artifact_references' | 'inject_skills' | 'msg_id'
> & {
  content: string;
  /** The user when left out. Only the user's messages may join a running turn. */
  origin?: Origin;
  /** Told to the agent before the text, and not shown. */
  guidance?: string;
  /** The driver shows the message itself, so no row is stored for it. */
  hasOwnRows?: boolean;
  cronMeta?: CronTriggerMeta;
  /** The conversation whose agent wrote the message. Its `workspace` is "same" when it is this one's. */
  sender?: Sender;
};

export interface UserMessage extends Pick<Draft, 'guidance' | 'cronMeta' | 'hasOwnRows' | 'sender'> {
  id: string;
  origin: Origin;
  text: string;
  /** Absolute. */
  paths: string[];
  mentions: ApiConversation[];
  skillNames: string[];
}

export async function resolveDraft(
  {
    artifacts,
    files,
    conversations,
    settings,
  }: Pick<SessionContext, 'artifacts' | 'files' | 'conversations' | 'settings'>,
  conversationId: string,
  draft: Draft,
): Promise<UserMessage> {
  const paths = await Promise.all((draft.files ?? []).map((file) => files.resolve(file)));
  const guidance = draft.guidance ? [draft.guidance] : [];
  for (const { artifact_id, version_id } of draft.artifact_references ?? []) {
    const { path, title, slotId } = artifacts.locateVersion(conversationId, artifact_id, version_id);
    paths.push(path);
    guidance.push(
      `The attached file ${path} is a published version of "${title}" and stays as it is. Make the changed file in the workspace, and publish it with orvel_publish_output and the slot_id ${JSON.stringify(slotId)}.`,
    );
  }
  if (draft.content.trim() === '' && paths.length === 0) throw new ApiError('BAD_REQUEST', 'The message is empty');
  const mentioned = settings.getSystem().cross_session_message_enabled ? (draft.sessions ?? []) : [];
  return {
    id: draft.msg_id ?? randomUUID(),
    origin: draft.origin ?? 'user',
    text: draft.content,
    guidance: guidance.join('\n\n'),
    hasOwnRows: draft.hasOwnRows,
    cronMeta: draft.cronMeta,
    sender: draft.sender,
    paths: [...new Set(paths)],
    mentions: mentioned.flatMap(({ id }) => conversations.find(id) ?? []),
    skillNames: draft.inject_skills ?? [],
  };
}

export function storeUserMessage(
  { messages, broadcast }: Pick<SessionContext, 'messages' | 'broadcast'>,
  place: { conversationId: string; turnId?: string; status: TextMessageStatus },
  message: UserMessage,
): void {
  if (message.hasOwnRows) return;
  const { conversationId: conversation_id, turnId, status } = place;
  const content = withMarkerBlocks(message);
  const created: UserMessageCreated = {
    conversation_id,
    msg_id: message.id,
    position: 'right',
    status,
    hidden: false,
    created_at: messages.timeOfNext(conversation_id),
    content,
  };
  const data = { content, cronMeta: message.cronMeta };
  messages.insert({ ...created, id: message.id, type: 'text', backend_turn_id: turnId, content: data });
  // The plain event has no place for the mark of a scheduled run.
  if (message.cronMeta) broadcast('message.stream', { ...created, type: 'user_content', turn_id: turnId, data });
  else broadcast('message.userCreated', created);
}

export function setUserMessageStatus(
  { messages, broadcast }: Pick<SessionContext, 'messages' | 'broadcast'>,
  conversationId: string,
  messageId: string,
  status: TextMessageStatus,
): void {
  try {
    messages.update(conversationId, messageId, { status });
  } catch (error) {
    // The end of a turn must not fail for a full disk.
    if (!findDiskFailure(error)) throw error;
  }
  broadcast('message.statusChanged', { conversation_id: conversationId, msg_id: messageId, status });
}

/** Windows read these blocks line by line and draw them as chips. */
function withMarkerBlocks({ text, mentions, paths, sender }: UserMessage): string {
  const mentionLines = mentions.map(({ name, id, extra }) => [name, id, extra.workspace ?? ''].map(toField).join('\t'));
  return [
    sender && toSenderBlock(sender),
    withoutSelectedSkills(text),
    mentions.length > 0 && ['[[KEST_SESSIONS]]', ...mentionLines, '[[/KEST_SESSIONS]]'].join('\n'),
    paths.length > 0 && [FILES_MARKER, ...paths.map(toField)].join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function toSenderBlock({ id, name, workspace }: Sender): string {
  const lines = [`from: ${toField(name)}\t${id}`, `workspace: ${toField(workspace)}`, `reply_to: ${id}`];
  return ['[[KEST_SESSION_MESSAGE]]', ...lines, '[[/KEST_SESSION_MESSAGE]]'].join('\n');
}

function toField(text: string): string {
  return text.replace(/[\t\r\n]+/g, ' ');
}
