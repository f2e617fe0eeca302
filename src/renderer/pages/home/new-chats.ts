import { fieldsOf, itemsOf, textOf } from '../../../common/values.ts';
import { onSignOut } from '../../base/auth/session.ts';
import type { GuidRouteState } from '../../base/navigation/route-state.ts';
import { createWrittenStore } from '../../base/platform/written-store.ts';
import { generateId } from '../../base/values/id.ts';
import {
  appendDraftText,
  dropDraft,
  getSendBoxDraft,
  type SendBoxDraft,
  updateSendBoxDraft,
} from '../../features/composer/drafts.ts';
import { dropMediaDraft, hasReferences } from '../../features/media-composer/draft.ts';
import { forgetDictations, hasKeptDictation, moveDictations } from '../../features/speech/kept-dictations.ts';
import { getConversationOrNull } from '../../state/conversations/conversation-cache.ts';
import { abortUploads } from '../../state/uploads/upload-tracker.ts';
import { type HandChoices, readHandChoices } from './choices/resolve-choices.ts';
import { takeFormerChats } from './former-chats.ts';

/**
 * A chat that has no conversation yet. What is written for it stands among the drafts of the chats' composers, under the
 * id that the conversation gets, too: who types on while its page opens types into the same text.
 */
export interface NewChat {
  id: string;
  /** The working folder; empty for none. */
  dir: string;
  /** The assistant that was asked for. */
  askedId?: string;
  /** Another page has begun it for an assistant that writes: a studio would make a picture of it. */
  isForWriter?: boolean;
  choices: HandChoices;
  /** What another page wrote, or an example, to tell whether the person has changed it. */
  prefill?: string;
  /** What left with Enter. It stays in the draft, too, until the conversation exists. */
  sent?: SentMessage;
  /** The message could not leave, and its writer had gone on; or a former version had set it aside. */
  isUnseen?: boolean;
  /** The chat's conversation exists. */
  isBegun?: boolean;
  /** It has left once. Its conversation may exist though nobody was told, and the draft is that one's, too. */
  isTried?: boolean;
}

export interface SentMessage {
  draft: SendBoxDraft;
  /** To learn with which model and permissions it leaves. */
  isWaiting: boolean;
}

interface NewChats {
  /** On the home page. */
  shown: NewChat;
  /** On their way, or set aside. The latest last. */
  others: readonly NewChat[];
}

/**
 * New chats outlive the page, so that who leaves to add a model finds the text again, with all that was chosen for it.
 */
export const newChats = createWrittenStore<NewChats>('orvel.home-chats', (left) => {
  const { shown, others } = fieldsOf(left);
  return { shown: readChat(shown) ?? createChat(), others: itemsOf(others).flatMap((chat) => readChat(chat) ?? []) };
});
for (const { words, ...fields } of takeFormerChats()) {
  const chat = createChat(fields);
  updateSendBoxDraft(chat.id, () => words);
  show(chat);
}
for (const kind of ['image', 'video']) dropMediaDraft(kind, newChats.get().shown.id);
// The drafts tell whether there are words.
onSignOut(() => newChats.set({ shown: createChat(), others: [] }));

function createChat(fields: Partial<NewChat> = {}): NewChat {
  return { dir: '', choices: {}, ...fields, id: generateId(36) };
}

/** A message that was on its way is in its draft, as any other. */
function readChat(left: unknown): NewChat | undefined {
  const { id, dir, askedId, isForWriter, choices, prefill, isUnseen, isBegun, isTried } = fieldsOf(left);
  if (typeof id !== 'string' || isBegun) return undefined;
  return {
    id,
    dir: textOf(dir) ?? '',
    askedId: textOf(askedId),
    isForWriter: isForWriter === true,
    choices: readHandChoices(choices),
    prefill: textOf(prefill),
    isUnseen: isUnseen === true,
    isTried: isTried === true,
  };
}

export function changeChat(id: string, change: (chat: NewChat) => Partial<NewChat>): void {
  const apply = (chat: NewChat) => (chat.id === id ? { ...chat, ...change(chat) } : chat);
  newChats.update(({ shown, others }) => ({ shown: apply(shown), others: others.map(apply) }));
}

/** Whether the person has written something, or attached files: whoever has done so has begun. */
function hasOwnWords({ id, prefill, sent, isBegun }: NewChat): boolean {
  if (sent || isBegun) return false;
  if (hasKeptDictation(id) || hasReferences(id)) return true;
  if (describeDraft(id) === prefill) return false;
  const { content, atPath, uploadFile } = getSendBoxDraft(id);
  return content.trim() !== '' || atPath.length + uploadFile.length > 0;
}

function describeDraft(id: string): string {
  const { content, atPath, uploadFile } = getSendBoxDraft(id);
  return JSON.stringify([content, atPath, uploadFile]);
}

/** The person's own words in the chat before it are set aside, in place of those that were until now. */
function show(chat: NewChat): void {
  const { shown, others } = newChats.get();
  keep([...(hasOwnWords(shown) ? others.filter(isKept) : others), shown], chat);
}

/** One text set aside is enough, but not in place of what nobody has seen yet. */
function isKept({ sent, isUnseen }: NewChat): boolean {
  return sent !== undefined || isUnseen === true;
}

/** Keeps these chats, as far as there is something to keep. */
function keep(candidates: readonly NewChat[], shown: NewChat): void {
  const former = newChats.get();
  const others = candidates.filter((chat) => (chat.sent && !chat.isBegun) || hasOwnWords(chat));
  newChats.set({ shown, others });
  for (const { id, isBegun, isTried } of [...former.others, former.shown]) {
    if (isBegun || [...others, shown].some((chat) => chat.id === id)) continue;
    if (isTried) void dropUnlessBegun(id);
    else dropWords(id);
  }
}

async function dropUnlessBegun(id: string): Promise<void> {
  // Who can't be asked may have it.
  const conversation = await getConversationOrNull(id).catch(() => undefined);
  if (conversation === null) dropWords(id);
}

function dropWords(id: string): void {
  abortUploads({ source: 'sendbox', conversationId: id });
  dropDraft(id);
  dropMediaDraft(id);
  forgetDictations(({ chatId }) => chatId === id);
}

/** For a navigation to the home page: it finds the chat that was left there, or begins another. */
export function openChat(state: GuidRouteState, isArrival: boolean): void {
  const { shown } = newChats.get();
  const { prefillPrompt = '', prefillFiles = [], workspace = '' } = state;
  const isForWriter = prefillPrompt !== '' || workspace !== '';
  const isAnew = isForWriter || state.resetAssistant || state.selectedAssistantId !== undefined;
  // An example that was taken here waits for who leaves to add a model, as one's own words do.
  const hasWords = hasOwnWords(shown) || (!shown.isForWriter && getSendBoxDraft(shown.id).content !== '');
  const isLeft = state.preservePrefillDraft || (isArrival && !isAnew && hasWords);
  if (isLeft && !shown.sent && !shown.isBegun) {
    updateSendBoxDraft(shown.id, ({ content }) => ({ content: appendDraftText(content, prefillPrompt) }));
    changeChat(shown.id, ({ askedId, choices }) => ({ askedId: choices.assistantId ?? askedId }));
    return;
  }
  const askedId = state.selectedAssistantId ?? (isArrival || isAnew ? undefined : shown.askedId);
  const chat = createChat({ dir: workspace, askedId, isForWriter });
  if (prefillPrompt) updateSendBoxDraft(chat.id, () => ({ content: prefillPrompt, uploadFile: prefillFiles }));
  show({ ...chat, prefill: state.hasOwnWords ? undefined : describeDraft(chat.id) });
}

/** Puts a text into the chat on the page, and sets aside what stands there, unless it is one of `replaceable`. */
export function replaceText(content: string, replaceable: readonly string[]): void {
  const { id, dir, askedId, choices } = newChats.get().shown;
  const { content: former, atPath, uploadFile } = getSendBoxDraft(id);
  if (former.trim() && !replaceable.includes(former)) show(createChat({ dir, askedId, choices }));
  const { shown } = newChats.get();
  const hasOwnFiles = hasOwnWords(shown);
  updateSendBoxDraft(shown.id, () => ({ content, atPath, uploadFile }));
  if (!hasOwnFiles) changeChat(shown.id, () => ({ prefill: describeDraft(shown.id) }));
}

/** In exchange for the chat that is on the page now. */
export function bringBack(chat: NewChat): void {
  const { shown, others } = newChats.get();
  const rest = others.filter(({ id }) => id !== chat.id);
  const askedId = chat.choices.assistantId ?? chat.askedId;
  // What is newer is kept at least as well as what it makes way for.
  keep([{ ...shown, isUnseen: chat.isUnseen }, ...rest], { ...chat, askedId, isUnseen: false });
}

export function forget(chat: NewChat): void {
  const { shown, others } = newChats.get();
  const rest = others.filter(({ id }) => id !== chat.id);
  keep(rest, shown);
}

/** Under another id, for when a conversation has the former one. */
export function renewChat(chat: NewChat): NewChat {
  const { outgoing: _sent, ...draft } = getSendBoxDraft(chat.id);
  const id = generateId(36);
  updateSendBoxDraft(id, () => draft);
  dropMediaDraft(chat.id, id);
  moveDictations(chat.id, id);
  changeChat(chat.id, () => ({ id }));
  dropWords(chat.id);
  return { ...chat, id };
}

/** The message could not leave, and the chat is as before Enter. Whoever has sent a prefill has made it their own. */
export function refuseChat(id: string): void {
  changeChat(id, () => ({ sent: undefined, prefill: undefined, isUnseen: newChats.get().shown.id !== id }));
}

/**
 * Its conversation exists, and has its words from now on. The page shows them until it is left. What was set aside for it
 * waits on: a quick question in between is the usual reason to set a text aside.
 */
export function beginChat(id: string): void {
  changeChat(id, () => ({ isBegun: true }));
  const { shown, others } = newChats.get();
  keep(others, shown);
}
