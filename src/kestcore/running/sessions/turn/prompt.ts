import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { ContentBlock, PromptRequest } from '@agentclientprotocol/sdk/unstable';
import type { TipsMessageContent } from '../../../../common/records/tip.ts';
import { errorMessage } from '../../../../common/values.ts';
import { promptMeta } from '../../../base/acp/kestrix-contract.ts';
import { capabilitiesOf } from '../../../base/acp/service.ts';
import { readWhole } from '../../../data/files/content.ts';
import { isPicture, toModelPictures } from '../../../data/files/model-picture.ts';
import { mediaTypeOf } from '../../../data/files/service.ts';
import { requireModelAccess, usesKestrix } from '../agent/kestrix.ts';
import type { AgentSession } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import type { Binding } from '../store.ts';
import { describeAssistant, quoteSkill, retell, tagged } from './briefing.ts';
import { SESSION_FORGOTTEN_TIP, unreadablePictureTip } from './outcome.ts';
import type { UserMessage } from './user-message.ts';

const MAX_AUDIO_BYTES = 10 * 1024 * 1024;

type TellUser = (tip: TipsMessageContent) => void;

/** The prompt that opens a turn, and the binding that holds once it is sent. */
export async function buildPrompt(
  context: Pick<SessionContext, 'agents' | 'conversations' | 'doors' | 'messages' | 'providers' | 'skills' | 'store'>,
  session: AgentSession,
  { conversationId, turnId, message }: { conversationId: string; turnId: string; message: UserMessage },
  tellUser: TellUser,
): Promise<{ request: PromptRequest; binding: Binding }> {
  const launchable = context.conversations.getLaunchable(conversationId);
  const isKestrix = usesKestrix(launchable);
  const earlier = context.store.findBinding(conversationId);
  const wasBriefed = earlier?.sessionId === session.id && earlier.isBriefed;
  const { canResume, canLoad } = capabilitiesOf(session.connection);
  // The agent could have gone on with the earlier session. Claude, for one, keeps a session for a month.
  if (earlier && earlier.sessionId !== session.id && (canResume || canLoad)) tellUser(SESSION_FORGOTTEN_TIP);
  const announced = session.getCommands();
  // Some agents announce them only when the first message is on its way.
  const { available_commands = [] } = context.agents.lastReportOf(launchable.launch.agentId);
  const commands = announced.length > 0 ? announced : available_commands;
  // Agents know a command only at the very start of a prompt, so the briefing waits for the next one.
  const isCommand = commands.some(({ name }) => message.text.split(/\s/, 1)[0] === `/${name}`);
  const briefsNow = !wasBriefed && !isCommand;

  const { instructions } = context.doors.gather(launchable.conversation);
  const { launch } = launchable;
  const describe = async () =>
    describeAssistant(await context.skills.findAll(conversationId, launch.skills), launch, instructions);
  const rules = isKestrix || briefsNow ? await describe() : '';
  // A new session in a conversation with a past: the agent could not resume, or the rows were copied here.
  const past = briefsNow
    ? retell(context.messages, conversationId, turnId, launchable.conversation.extra.context_reset_at)
    : '';
  const briefing = [isKestrix ? '' : rules, tagged('conversation_so_far', past)];
  const request = {
    sessionId: session.id,
    prompt: [...toTextBlocks(briefing), ...(await toBlocks(context, session, conversationId, message, tellUser))],
    _meta: isKestrix
      ? promptMeta({
          model: requireModelAccess(context.providers, launchable),
          turnId,
          rules,
          readablePaths: [...(await context.skills.listFolders(conversationId)), ...launch.defaultFiles],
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
  tellUser: TellUser,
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
  const pictureCount = message.paths.filter((path) => isPicture(mediaTypeOf(path))).length;
  const read = await Promise.all(message.paths.map((path) => toFileBlocks(path, takes, pictureCount, tellUser)));
  const isGemini = session.connection.handshake.agentInfo?.name === 'gemini-cli';
  return [
    ...toTextBlocks([...mentions, ...skills, message.guidance ?? '', message.text]),
    ...(isGemini ? nameFilesBesideMedia(read.flat()) : read.flat()),
  ];
}

/** Gemini drops the pictures and sounds of a message that also links to a file. */
function nameFilesBesideMedia(files: ContentBlock[]): ContentBlock[] {
  if (!files.some(({ type }) => type === 'image' || type === 'audio')) return files;
  return files.flatMap((file) =>
    file.type === 'resource_link' ? toTextBlocks([`[Attached file: ${fileURLToPath(file.uri)}]`]) : file,
  );
}

function toTextBlocks(texts: readonly string[]): ContentBlock[] {
  return texts.filter((text) => text.trim() !== '').map((text) => ({ type: 'text', text }));
}

/** A file that cannot be read goes as a path, and the agent tells the user what is wrong with it. */
async function toFileBlocks(
  path: string,
  takes: { image: boolean; audio: boolean },
  pictureCount: number,
  tellUser: TellUser,
): Promise<ContentBlock[]> {
  const mimeType = mediaTypeOf(path);
  const uri = pathToFileURL(path).href;
  const link: ContentBlock = { type: 'resource_link', uri, name: basename(path) };
  if (takes.image && isPicture(mimeType)) {
    try {
      const { pictures, size, isReduced } = await toModelPictures(await readWhole(path), pictureCount);
      return [
        ...toTextBlocks(isReduced ? [`[${path}: a picture of ${size}]`] : []),
        ...pictures.map((picture) => ({ type: 'image' as const, ...picture, uri })),
      ];
    } catch (error) {
      tellUser(unreadablePictureTip(path));
      return [link, ...toTextBlocks([`[You do not see the picture ${path}: ${errorMessage(error)}]`])];
    }
  }
  const audio = takes.audio && mimeType.startsWith('audio/') && (await readAudio(path).catch(() => undefined));
  return [audio ? { type: 'audio', data: audio.toString('base64'), mimeType } : link];
}

async function readAudio(path: string): Promise<Buffer | undefined> {
  const found = await stat(path);
  return found.isFile() && found.size <= MAX_AUDIO_BYTES ? readFile(path) : undefined;
}
