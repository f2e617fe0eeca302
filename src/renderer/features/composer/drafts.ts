import { type SetStateAction, useMemo } from 'react';
import type { FileRef } from '../../../common/records/file.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createStore, useStore } from '../../base/react/store.ts';
import { subscribeEventBus } from '../../state/events/event-bus.ts';
import { mergeSelectedFiles, type SelectedFileItem } from '../../state/files/selected-file.ts';
import { splitChatFileRefs } from './send-files.ts';

/** What the person has prepared for one conversation and not sent yet. It lives until they sign out. */
export interface SendBoxDraft {
  content: string;
  /** Files and folders chosen on this machine. */
  atPath: SelectedFileItem[];
  /** Paths of uploaded files. */
  uploadFile: string[];
}

export type Attachments = Pick<SendBoxDraft, 'atPath' | 'uploadFile'>;

const EMPTY_DRAFT: SendBoxDraft = { content: '', atPath: [], uploadFile: [] };

const drafts = createStore<Readonly<Record<string, SendBoxDraft>>>({});

subscribeEventBus('conversation.deleted', (id) => drafts.update(({ [id]: _deleted, ...others }) => others));
onSignOut(() => drafts.set({}));

export function getSendBoxDraft(conversationId: string): SendBoxDraft {
  return drafts.get()[conversationId] ?? EMPTY_DRAFT;
}

export function updateSendBoxDraft(
  conversationId: string,
  change: (draft: SendBoxDraft) => Partial<SendBoxDraft>,
): void {
  const draft = getSendBoxDraft(conversationId);
  drafts.update((all) => ({ ...all, [conversationId]: { ...draft, ...change(draft) } }));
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
      setUploadFile: (next: SetStateAction<string[]>) =>
        updateSendBoxDraft(conversationId, ({ uploadFile }) => ({ uploadFile: resolve(next, uploadFile) })),
    }),
    [conversationId],
  );
  return { ...draft, ...setters };
}

/** Brings back a message that was not sent (a failed first one, a queued one to edit), ahead of what is there. */
export function restoreToDraft(conversationId: string, message: { input: string; files: readonly FileRef[] }): void {
  const { uploadFiles, atPath } = splitChatFileRefs(message.files);
  updateSendBoxDraft(conversationId, (draft) => ({
    content: [...new Set([message.input, draft.content])].filter(Boolean).join('\n\n'),
    atPath: mergeSelectedFiles(atPath, draft.atPath),
    uploadFile: [...new Set([...uploadFiles, ...draft.uploadFile])],
  }));
}

/** After a send or an add to the queue. What was attached meanwhile stays. */
export function removeDraftAttachments(conversationId: string, sent: Attachments): void {
  const pathOf = (item: SelectedFileItem) => (typeof item === 'string' ? item : item.path);
  const sentPaths = new Set(sent.atPath.map(pathOf));
  updateSendBoxDraft(conversationId, ({ atPath, uploadFile }) => ({
    atPath: atPath.filter((item) => !sentPaths.has(pathOf(item))),
    uploadFile: uploadFile.filter((path) => !sent.uploadFile.includes(path)),
  }));
}

export function appendDraftText(draft: string, text: string): string {
  return !draft || !text || draft.endsWith('\n') ? draft + text : `${draft}\n${text}`;
}

function resolve<Value extends string | unknown[]>(next: Value | ((current: Value) => Value), current: Value): Value {
  return typeof next === 'function' ? next(current) : next;
}
