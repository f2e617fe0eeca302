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

/**
 * Gives the message once, so that it cannot be sent twice. Whoever stored it may have taken the conversation for one of
 * the other type: its assistant can be given another agent meanwhile.
 */
export function takeFirstMessage(conversationId: string): FirstMessage | undefined {
  const types: ChatType[] = ['acp', 'kestrix'];
  const key = types.map((type) => storageKey(type, conversationId)).find((name) => sessionStorage.getItem(name));
  if (!key) return undefined;
  const stored = sessionStorage.getItem(key) ?? '';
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
