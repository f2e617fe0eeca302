import type { FileRef } from '../../../common/records/file.ts';
import { isRecord, itemsOf, parseJson, textOf } from '../../../common/values.ts';
import { isFileRef, makeUploadFileRef } from '../files/file-ref.ts';

export interface FirstMessage {
  input: string;
  files: FileRef[];
}

type ChatType = 'acp' | 'kestrix';

const storageKey = (type: ChatType, conversationId: string) => `${type}_initial_message_${conversationId}`;

/** For the page that creates a conversation: its chat sends this when it opens. */
export function storeFirstMessage(type: ChatType, conversationId: string, message: FirstMessage): void {
  sessionStorage.setItem(storageKey(type, conversationId), JSON.stringify(message));
}

/** Gives the message once, so that it cannot be sent twice. */
export function takeFirstMessage(type: ChatType, conversationId: string): FirstMessage | undefined {
  const key = storageKey(type, conversationId);
  const stored = sessionStorage.getItem(key);
  if (!stored) return undefined;
  sessionStorage.removeItem(key);
  const value = parseJson(stored);
  if (!isRecord(value)) throw new Error('The first message could not be read');
  return {
    input: textOf(value.input) ?? '',
    files: itemsOf(value.files)
      .map((file) => (typeof file === 'string' ? makeUploadFileRef(file) : file))
      .filter(isFileRef),
  };
}
