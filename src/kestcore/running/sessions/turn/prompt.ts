import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ContentBlock, PromptRequest } from '@agentclientprotocol/sdk/unstable';
import { promptMeta } from '../../../base/acp/kestrix-contract.ts';
import { capabilitiesOf } from '../../../base/acp/service.ts';
import { findPictureType, isModelPicture } from '../../../data/files/picture-type.ts';
import { mediaTypeOf } from '../../../data/files/service.ts';
import { requireModelAccess, usesKestrix } from '../agent/kestrix.ts';
import type { AgentSession } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import type { Binding } from '../store.ts';
import { describeAssistant, quoteSkill, retell, tagged } from './briefing.ts';
import type { UserMessage } from './user-message.ts';

const MAX_INLINE_BYTES = 10 * 1024 * 1024;

/** The prompt that opens a turn, and the binding that holds once it is sent. */
export async function buildPrompt(
  context: Pick<SessionContext, 'conversations' | 'doors' | 'messages' | 'providers' | 'skills' | 'store'>,
  session: AgentSession,
  { conversationId, turnId, message }: { conversationId: string; turnId: string; message: UserMessage },
): Promise<{ request: PromptRequest; binding: Binding }> {
  const launchable = context.conversations.getLaunchable(conversationId);
  const isKestrix = usesKestrix(launchable);
  const earlier = context.store.findBinding(conversationId);
  const wasBriefed = earlier?.sessionId === session.id && earlier.isBriefed;
  // Agents know a command only at the very start of a prompt, so the briefing waits for the next one.
  const isCommand = session.getCommands().some(({ name }) => message.text.split(/\s/, 1)[0] === `/${name}`);
  const briefsNow = !wasBriefed && !isCommand;

  const { instructions } = context.doors.gather(launchable.conversation);
  const { launch } = launchable;
  const findSkills = (names: readonly string[]) => context.skills.findAll(conversationId, names);
  const rules = isKestrix || briefsNow ? describeAssistant(await findSkills(launch.skills), launch, instructions) : '';
  // A new session in a conversation with a past: the agent could not resume, or the rows were copied here.
  const past = briefsNow
    ? retell(context.messages, conversationId, turnId, launchable.conversation.extra.context_reset_at)
    : '';
  const briefing = [isKestrix ? '' : rules, tagged('conversation_so_far', past)];
  const request = {
    sessionId: session.id,
    prompt: [...toTextBlocks(briefing), ...(await toBlocks(context, session, conversationId, message))],
    _meta: isKestrix
      ? promptMeta({
          model: requireModelAccess(context.providers, launchable),
          turnId,
          rules,
          readablePaths: [
            ...(await findSkills([...launch.skills, ...message.skillNames])).map(({ folder }) => folder),
            ...launch.defaultFiles,
          ],
          projectFolders: context.conversations.listFolders(conversationId),
        })
      : undefined,
  };
  return { request, binding: { sessionId: session.id, isBriefed: wasBriefed || briefsNow } };
}

export async function toBlocks(
  context: Pick<SessionContext, 'messages' | 'skills'>,
  session: AgentSession,
  conversationId: string,
  message: UserMessage,
) {
  const mentions = message.mentions.map(({ id, name, extra }) =>
    tagged(
      'mentioned_conversation',
      retell(context.messages, id) || '[Nothing has been said in it yet]',
      `The user mentions the conversation "${name}" (id ${id}), whose workspace is ${extra.workspace}. This is how it ends:`,
    ),
  );
  const skills = (await context.skills.findAll(conversationId, message.skillNames)).map(quoteSkill);
  const takes = capabilitiesOf(session.connection).prompt;
  const files = await Promise.all(message.paths.map((path) => toFileBlock(path, takes)));
  return [...toTextBlocks([...mentions, ...skills, message.guidance ?? '', message.text]), ...files];
}

function toTextBlocks(texts: readonly string[]): ContentBlock[] {
  return texts.filter((text) => text.trim() !== '').map((text) => ({ type: 'text', text }));
}

async function toFileBlock(path: string, takes: { image: boolean; audio: boolean }): Promise<ContentBlock> {
  const mimeType = mediaTypeOf(path);
  const uri = pathToFileURL(path).href;
  const isImage = takes.image && isModelPicture(mimeType);
  const isAudio = takes.audio && mimeType.startsWith('audio/');
  // A file that cannot be read goes as a path, and the agent tells the user what is wrong with it.
  const bytes = isImage || isAudio ? await readSmallFile(path).catch(() => undefined) : undefined;
  const imageType = isImage && bytes ? await findPictureType(bytes, mimeType) : undefined;
  if (bytes && imageType) return { type: 'image', data: bytes.toString('base64'), mimeType: imageType, uri };
  if (bytes && isAudio) return { type: 'audio', data: bytes.toString('base64'), mimeType };
  return { type: 'resource_link', uri, name: basename(path) };
}

async function readSmallFile(path: string): Promise<Buffer | undefined> {
  const found = await stat(path);
  return found.isFile() && found.size <= MAX_INLINE_BYTES ? readFile(path) : undefined;
}
