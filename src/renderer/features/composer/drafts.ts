import { type SetStateAction, useMemo } from 'react';
import type { FileRef } from '../../../common/records/file.ts';
import { fieldsOf, itemsOf, textOf, textsOf } from '../../../common/values.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createWrittenStore } from '../../base/platform/written-store.ts';
import { useStore } from '../../base/react/store.ts';
import { getCurrentConversationId } from '../../state/conversations/current-conversation.ts';
import { isSelectedSession, type SelectedSession } from '../../state/conversations/selected-session.ts';
import { subscribeEventBus } from '../../state/events/event-bus.ts';
import {
  getSelectedFileKey,
  isSelectedFileItem,
  mergeSelectedFiles,
  type SelectedFileItem,
} from '../../state/files/selected-file.ts';
import { abortUploads } from '../../state/uploads/upload-tracker.ts';
import { splitChatFileRefs } from './send-files.ts';

export interface DraftMessage {
  content: string;
  /** Files and folders chosen on this machine. */
  atPath: SelectedFileItem[];
  /** Paths of uploaded files. */
  uploadFile: string[];
  sessions: SelectedSession[];
  /** What the message answers, as the person has marked it. */
  quote?: string;
}

export type NamedMessage = DraftMessage & { id: string };

/** What the person has prepared for one conversation and not sent yet. It lives until they sign out. */
export interface SendBoxDraft extends DraftMessage {
  /** On their way. They left the text with Enter, and come back to it when nobody takes them. See `sendNamed`. */
  leaving?: NamedMessage[];
  /** The last one that came back. It may have arrived all the same. */
  outgoing?: NamedMessage;
  /** What was being written when this earlier prompt took its place with its files. It can be had nowhere else. */
  shelved?: DraftMessage & { prompt: string; files: SelectedFileItem[] };
}

export type Attachments = Pick<SendBoxDraft, 'atPath' | 'uploadFile'> & { sessions?: SelectedSession[] };

const EMPTY_DRAFT: SendBoxDraft = { content: '', atPath: [], uploadFile: [], sessions: [] };

const drafts = createWrittenStore<Readonly<Record<string, SendBoxDraft>>>('orvel.drafts', (left) =>
  Object.fromEntries(
    Object.entries(fieldsOf(left))
      .map(([id, draft]) => [id, readDraft(draft)] as const)
      .filter(
        ([, { outgoing: _sent, shelved, ...draft }]) => shelved || Object.values(draft).some((part) => part?.length),
      ),
  ),
);

subscribeEventBus('conversation.deleted', (id) => {
  abortUploads({ source: 'sendbox', conversationId: id });
  // Somebody may be writing there while another window deletes it. Its page takes the text along.
  if (id !== getCurrentConversationId()) dropDraft(id);
});
onSignOut(
  () => {
    abortUploads({ source: 'sendbox' });
    drafts.set({});
  },
  () =>
    Object.values(drafts.get())
      .map((draft) => bringBackLeaving(draft))
      .some((draft) => draft.content.trim() || draft.atPath.length + draft.uploadFile.length),
);

/** For when the next moment may be the window's last. */
export const saveDrafts = drafts.save;

export function dropDraft(conversationId: string): void {
  drafts.update(({ [conversationId]: _dropped, ...others }) => others);
}

/** For whoever leaves a conversation that is gone. */
export function takeDraftText(conversationId: string): string {
  bringBackShelved(conversationId);
  const { content } = bringBackLeaving(getSendBoxDraft(conversationId));
  dropDraft(conversationId);
  return content;
}

export function getSendBoxDraft(conversationId: string): SendBoxDraft {
  return drafts.get()[conversationId] ?? EMPTY_DRAFT;
}

/** What would be sent now. */
export function getDraftMessage(conversationId: string): DraftMessage {
  const { content, atPath, uploadFile, sessions, quote } = getSendBoxDraft(conversationId);
  return { content, atPath, uploadFile, sessions, quote };
}

export function updateSendBoxDraft(
  conversationId: string,
  change: (draft: SendBoxDraft) => Partial<SendBoxDraft>,
): void {
  const draft = getSendBoxDraft(conversationId);
  drafts.update((all) => ({ ...all, [conversationId]: { ...draft, ...change(draft) } }));
}

const suggestions = new Map<string, string>();

/** Takes the place of the text that was suggested before, but never of the person's own words. */
export function suggestDraftText(conversationId: string, text: string): void {
  updateSendBoxDraft(conversationId, ({ content }) => ({
    content: content === suggestions.get(conversationId) ? text : appendDraftText(content, text),
  }));
  suggestions.set(conversationId, text);
}

/** Re-renders its caller with every key press. The setters keep their identity, and work after the view is gone. */
export function useSendBoxDraft(conversationId: string) {
  const draft = useStore(drafts, (all) => all[conversationId] ?? EMPTY_DRAFT);
  const setters = useMemo(
    () => ({
      setContent: (next: SetStateAction<string>) =>
        updateSendBoxDraft(conversationId, ({ content }) => ({ content: resolve(next, content) })),
      setAtPath: (next: SetStateAction<SelectedFileItem[]>) =>
        updateSendBoxDraft(conversationId, ({ atPath }) => ({ atPath: resolve(next, atPath) })),
      setSessions: (sessions: SelectedSession[]) => updateSendBoxDraft(conversationId, () => ({ sessions })),
      setQuote: (quote: string | undefined) => updateSendBoxDraft(conversationId, () => ({ quote })),
      setUploadFile: (next: SetStateAction<string[]>) =>
        updateSendBoxDraft(conversationId, ({ uploadFile }) => ({ uploadFile: resolve(next, uploadFile) })),
    }),
    [conversationId],
  );
  // For the place of the hint. Until the transcript has the message, it would look lost on a slow line.
  const leavingText = draft.leaving?.at(-1)?.content;
  return { ...draft, ...setters, leavingText };
}

/**
 * Brings back a message that was not sent (a failed first one, a queued one to edit), ahead of what is there. With an
 * `id` it was tried under that name, and may have arrived.
 */
export function restoreToDraft(
  conversationId: string,
  message: { id?: string; input: string; files: readonly FileRef[]; sessions?: SelectedSession[] },
): void {
  const { id, input: content, sessions = [] } = message;
  const { uploadFiles, atPath } = splitChatFileRefs(message.files);
  const unsent = { content, atPath, uploadFile: uploadFiles, sessions };
  updateSendBoxDraft(conversationId, (draft) => ({
    ...joinMessages(unsent, draft),
    ...(id && { outgoing: { ...unsent, id } }),
  }));
}

/** Puts messages that were on their way ahead of what has been written since. */
export function bringBackLeaving(draft: SendBoxDraft, messages = draft.leaving ?? []): SendBoxDraft {
  return {
    ...draft,
    ...messages.reduceRight<DraftMessage>((later, message) => joinMessages(message, later), draft),
    leaving: draft.leaving?.filter((message) => !messages.includes(message)),
    outgoing: messages.at(-1) ?? draft.outgoing,
  };
}

/** Takes the place of what was being written, which waits for `bringBackShelved`. */
export function showFormerPrompt(conversationId: string, prompt: DraftMessage, own: DraftMessage): void {
  updateSendBoxDraft(conversationId, ({ uploadFile }) => {
    // What was attached without any words was meant for the prompt.
    if (!own.content.trim() || own.content === prompt.content) {
      return { ...joinAttachments({ ...own, uploadFile }, prompt), content: prompt.content, shelved: undefined };
    }
    const added = uploadFile.filter((path) => !own.uploadFile.includes(path));
    const shelved = { ...own, prompt: prompt.content, files: prompt.atPath };
    return { quote: undefined, ...prompt, uploadFile: added, shelved };
  });
}

/** Beside whatever the person has made of the prompt meanwhile. Answers whether something was waiting. */
export function bringBackShelved(
  conversationId: string,
  shelved: SendBoxDraft['shelved'] = getSendBoxDraft(conversationId).shelved,
): boolean {
  if (!shelved) return false;
  const { prompt, files, ...own } = shelved;
  updateSendBoxDraft(conversationId, (draft) => {
    const isLeft = ['', prompt, own.content].includes(draft.content);
    return {
      ...joinAttachments(own, isLeft ? { ...draft, atPath: withoutFiles(draft.atPath, files), sessions: [] } : draft),
      content: isLeft ? own.content : [draft.content, own.content].filter(Boolean).join('\n\n'),
      quote: own.quote ?? draft.quote,
      shelved: undefined,
    };
  });
  return true;
}

function joinMessages(first: DraftMessage, second: DraftMessage): DraftMessage {
  return {
    ...joinAttachments(first, second),
    content: [...new Set([first.content, second.content])].filter(Boolean).join('\n\n'),
    quote: first.quote ?? second.quote,
  };
}

function joinAttachments(first: Required<Attachments>, second: Required<Attachments>): Required<Attachments> {
  return {
    atPath: mergeSelectedFiles(first.atPath, second.atPath),
    uploadFile: [...new Set([...first.uploadFile, ...second.uploadFile])],
    sessions: [...first.sessions, ...withoutSessions(second.sessions, first.sessions)],
  };
}

export function removeDraftAttachments(conversationId: string, removed: Attachments): void {
  updateSendBoxDraft(conversationId, (draft) => withoutAttachments(draft, removed));
}

/** What stays in the draft once `sent` has left it: whatever was written and attached since. */
export function withoutMessage(draft: SendBoxDraft, sent: DraftMessage): DraftMessage {
  return {
    ...withoutAttachments(draft, sent),
    content: removeSentText(draft.content, sent.content),
    quote: draft.quote === sent.quote ? undefined : draft.quote,
  };
}

function withoutAttachments({ atPath, uploadFile, sessions }: DraftMessage, removed: Attachments) {
  return {
    sessions: withoutSessions(sessions, removed.sessions),
    atPath: withoutFiles(atPath, removed.atPath),
    uploadFile: uploadFile.filter((path) => !removed.uploadFile.includes(path)),
  };
}

export function appendDraftText(draft: string, text: string): string {
  return !draft || !text || draft.endsWith('\n') ? draft + text : `${draft}\n${text}`;
}

function readDraft(value: unknown): SendBoxDraft {
  const { content, atPath, uploadFile, sessions, quote, leaving, outgoing, shelved } = fieldsOf(value);
  const prompt = textOf(fieldsOf(shelved).prompt);
  return bringBackLeaving({
    content: textOf(content) ?? '',
    atPath: itemsOf(atPath).filter(isSelectedFileItem),
    uploadFile: textsOf(uploadFile),
    sessions: itemsOf(sessions).filter(isSelectedSession),
    quote: textOf(quote),
    leaving: itemsOf(leaving).flatMap(readNamed),
    outgoing: readNamed(outgoing)[0],
    shelved: prompt
      ? { ...readDraft(shelved), prompt, files: itemsOf(fieldsOf(shelved).files).filter(isSelectedFileItem) }
      : undefined,
  });
}

function readNamed(message: unknown): NamedMessage[] {
  const id = textOf(fieldsOf(message).id);
  return id ? [{ ...readDraft(message), id }] : [];
}

function withoutFiles(files: SelectedFileItem[], others: SelectedFileItem[]): SelectedFileItem[] {
  const keys = new Set(others.map(getSelectedFileKey));
  return files.filter((file) => !keys.has(getSelectedFileKey(file)));
}

function withoutSessions(sessions: SelectedSession[] = [], others: SelectedSession[] = []): SelectedSession[] {
  return sessions.filter(({ id }) => !others.some((other) => other.id === id));
}

function resolve<Value extends string | unknown[]>(next: Value | ((current: Value) => Value), current: Value): Value {
  return typeof next === 'function' ? next(current) : next;
}

/** What stays in the composer once `sent` has gone: whatever the person wrote while it was on its way. */
export function removeSentText(current: string, sent: string): string {
  return current.startsWith(sent) ? current.slice(sent.length).trimStart() : current;
}
