import { fieldsOf, itemsOf, textOf } from '../../../common/values.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createWrittenStore } from '../../base/platform/written-store.ts';
import { useStore } from '../../base/react/store.ts';
import { subscribeEventBus } from '../../state/events/event-bus.ts';
import type { TranscriptPlace } from './recording/transcript.ts';

/** What somebody has said, as long as its words are in no text. The sound lies in `recording/sound-store.ts`. */
export interface KeptDictation {
  id: string;
  chatId: string;
  /** What of it was shown while it was spoken. */
  place: TranscriptPlace;
  /** It is being spoken or transcribed, and nobody else must take it. A reload ends that. */
  isUnderWay?: boolean;
  /** Nothing more happens until the person says so. */
  hasFailed?: boolean;
}

const dictations = createWrittenStore<readonly KeptDictation[]>('orvel.kept-dictations', (left) =>
  itemsOf(left).flatMap((entry) => {
    const { id, chatId, place } = fieldsOf(entry);
    const { live, takenWords } = fieldsOf(place);
    if (typeof id !== 'string' || typeof chatId !== 'string') return [];
    return { id, chatId, place: { live: textOf(live) ?? '', takenWords: Number(takenWords) || 0 } };
  }),
);

subscribeEventBus('conversation.deleted', (id) => forgetDictations(({ chatId }) => chatId === id));
onSignOut(
  () => forgetDictations(() => true),
  () => dictations.get().length > 0,
);
// Whoever had no network may have it again.
globalThis.addEventListener?.('online', () =>
  dictations.update((all) => all.map((dictation) => ({ ...dictation, hasFailed: false }))),
);

export function useKeptDictations(chatId: string): KeptDictation[] {
  return useStore(dictations, (all) => all).filter((one) => one.chatId === chatId && !one.isUnderWay);
}

export const hasKeptDictation = (chatId: string) => dictations.get().some((one) => one.chatId === chatId);

export function moveDictations(fromId: string, toId: string): void {
  dictations.update((all) => all.map((one) => (one.chatId === fromId ? { ...one, chatId: toId } : one)));
}

export function addDictation(dictation: KeptDictation): void {
  dictations.update((all) => [...all, dictation]);
}

export function changeDictation(id: string, changes: Partial<KeptDictation>): void {
  dictations.update((all) => all.map((one) => (one.id === id ? { ...one, ...changes } : one)));
}

export function forgetDictations(isMeant: (dictation: KeptDictation) => boolean): void {
  const forgotten = dictations.get().filter(isMeant);
  if (forgotten.length === 0) return;
  dictations.update((all) => all.filter((one) => !forgotten.includes(one)));
  import('./recording/sound-store.ts')
    .then(({ deleteSound }) => deleteSound(forgotten.map(({ id }) => id)))
    .catch((error: unknown) => console.error('[speech] A recording was not deleted:', error));
}
