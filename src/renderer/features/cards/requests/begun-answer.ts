import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import type { WrittenKey } from '../../../base/platform/closed-tab.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { createStore, type Store, useStore } from '../../../base/react/store.ts';
import { appendDraftText, updateSendBoxDraft } from '../../composer/drafts.ts';

/** Requests that end while no page is open are never told of, so their answers go when others take their place. */
const MAX_LEFT_ANSWERS = 20;

type Answers<State> = Readonly<Record<string, State>>;

interface Writing<State> {
  key: WrittenKey;
  read(left: unknown): State;
  /** What goes on in the composer when the request ends without this window's reply. */
  toText(answer: State): string;
}

/**
 * Makes a hook for what is typed into a request: it waits as long as the request, also over a look at another
 * conversation. With `writing` it outlives a reload too, and is not lost when another window was quicker, the turn was
 * stopped or the agent crashed. Whatever may hold a secret stays in memory.
 */
export function createBegunAnswer<State>(initial: State, writing?: Writing<State>) {
  const secret = createStore<Answers<State>>({});
  const written = writing ? createWrittenStore(writing.key, (left) => readAnswers(left, writing.read)) : secret;
  onSignOut(
    () => {
      written.set({});
      secret.set({});
    },
    () => [written, secret].some((answers) => Object.keys(answers.get()).length > 0),
  );
  /** The requests that this window is answering, with what gives the words back should that fail. */
  const replied = new Map<string, () => void>();
  let isFollowing = false;

  function follow(): void {
    if (isFollowing) return;
    isFollowing = true;
    ipcBridge.conversation.confirmation.remove.on(({ conversation_id, id }) => {
      const begun = written.get()[id];
      const text = begun && writing?.toText(begun);
      const giveBack = () =>
        text && updateSendBoxDraft(conversation_id, ({ content }) => ({ content: appendDraftText(content, text) }));
      if (replied.has(id)) replied.set(id, giveBack);
      else giveBack();
      for (const answers of [written, secret]) drop(answers, id);
    });
  }

  return function useBegunAnswer(requestId: string, isSecret = false) {
    follow();
    const answers = isSecret ? secret : written;
    const answer = useStore(answers, (all) => all[requestId] ?? initial);
    const setAnswer = (next: State) => answers.update((all) => ({ ...all, [requestId]: next }));

    async function reply(send: () => Promise<unknown>): Promise<void> {
      // The end of the request is told before its answer comes.
      replied.set(requestId, () => {});
      try {
        await send();
      } catch (error) {
        replied.get(requestId)?.();
        replied.delete(requestId);
        throw error;
      }
    }

    return [answer, setAnswer, reply] as const;
  };
}

function readAnswers<State>(left: unknown, read: (answer: unknown) => State): Answers<State> {
  const latest = Object.entries(fieldsOf(left)).slice(-MAX_LEFT_ANSWERS);
  return Object.fromEntries(latest.map(([id, answer]) => [id, read(answer)]));
}

function drop<State>(answers: Store<Answers<State>>, id: string): void {
  if (id in answers.get()) answers.update(({ [id]: _dropped, ...others }) => others);
}
