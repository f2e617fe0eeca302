import type { FileRef } from '../../../common/records/file.ts';
import { isRecord, itemsOf, parseJson, textOf } from '../../../common/values.ts';
import { isFileRef, makeUploadFileRef } from '../files/file-ref.ts';

export interface FirstMessage {
  /** The name under which it is sent, also by another page after a reload. */
  id: string;
  input: string;
  files: FileRef[];
}

type ChatType = 'acp' | 'kestrix';

const storageKey = (type: ChatType, conversationId: string) => `${type}_initial_message_${conversationId}`;

/** The conversations whose first message this page has sent. */
const taken = new Set<string>();

/** Gives the message once to each page. It stays stored until `dropFirstMessage`, so a reload cannot lose it. */
export function takeFirstMessage(conversationId: string): FirstMessage | undefined {
  const key = listKeys(conversationId).find((name) => sessionStorage.getItem(name));
  if (!key || taken.has(conversationId)) return undefined;
  taken.add(conversationId);
  const value = parseJson(sessionStorage.getItem(key) ?? '');
  if (!isRecord(value)) {
    dropFirstMessage(conversationId);
    throw new Error('The first message could not be read');
  }
  return {
    id: `${conversationId}-first`,
    input: textOf(value.input) ?? '',
    files: itemsOf(value.files)
      .map((file) => (typeof file === 'string' ? makeUploadFileRef(file) : file))
      .filter(isFileRef),
  };
}

/** For when somebody has it: the backend, or the composer. */
export function dropFirstMessage(conversationId: string): void {
  for (const key of listKeys(conversationId)) sessionStorage.removeItem(key);
}

/**
 * Whoever stored it may have taken the conversation for one of the other type: its assistant can be given another agent
 * meanwhile.
 */
function listKeys(conversationId: string): string[] {
  const types: ChatType[] = ['acp', 'kestrix'];
  return types.map((type) => storageKey(type, conversationId));
}

/** Of the home page, which sent the first message of a chat that is about to open and tells why it was refused. */
export const firstRefusals = new Map<string, unknown>();
