import { generateId } from '../../../base/values/id.ts';
import type { SpeechError } from '../errors.ts';
import { addDictation, changeDictation, forgetDictations } from '../kept-dictations.ts';
import { saveSound } from '../recording/sound-store.ts';
import { createTranscriptInsertion } from '../recording/transcript.ts';

/** One dictation, whose sound is kept from its first piece on until its words are in the text. */
export function beginDictation(chatId: string) {
  const id = generateId();
  const insertion = createTranscriptInsertion();
  let isKept = false;

  return {
    keep(piece: Blob): void {
      if (!isKept) addDictation({ id, chatId, place: insertion.getPlace(), isUnderWay: true });
      isKept = true;
      saveSound(id, piece);
    },
    showLive: (live: string) => (text: string) => {
      const next = insertion.showLive(text, live);
      changeDictation(id, { place: insertion.getPlace() });
      return next;
    },
    insertFinal: (spoken: string) => (text: string) => insertion.insertFinal(text, spoken),
    /** A change of the text, so that it comes after those that are held. */
    forget(text: string): string {
      forgetDictations((one) => one.id === id);
      return text;
    },
    /** To the list of what is kept, which tries again unless that can't help. */
    leave: ({ isPassing, errorCode }: SpeechError) =>
      changeDictation(id, { isUnderWay: false, hasFailed: !isPassing && errorCode !== 'aborted' }),
  };
}
