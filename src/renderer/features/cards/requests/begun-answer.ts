import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { createStore, type Store, useStore } from '../../../base/react/store.ts';
import { appendDraftText, updateSendBoxDraft } from '../../composer/drafts.ts';

/** Requests that end while no page is open are never told of, so their answers go when others take their place. */
const MAX_LEFT_ANSWERS = 20;

type Answers<State> = Readonly<Record<string, State>>;

/**
 * Makes a hook for what is typed into a request: it waits as long as the request, also over a look at another
 * conversation and a reload. Secrets stay in memory. When the request ends without this window's reply (another one was
 * quicker, the turn was stopped, the agent crashed), the texts that `toText` finds go on in the composer.
 */
export function createBegunAnswer<State>(
  key: string,
  initial: State,
  read: (left: unknown) => State,
  toText: (answer: State) => string = () => '',
) {
  const written = createWrittenStore<Answers<State>>(key, (left) =>
    Object.fromEntries(
      Object.entries(fieldsOf(left))
        .slice(-MAX_LEFT_ANSWERS)
        .map(([id, answer]) => [id, read(answer)]),
    ),
  );
  const secret = createStore<Answers<State>>({});
  onSignOut(
    () => {
      written.set({});
      secret.set({});
    },
    () => [written, secret].some((answers) => Object.keys(answers.get()).length > 0),
  );
  const replied = new Set<string>();
  let isFollowing = false;

  function follow(): void {
    if (isFollowing) return;
    isFollowing = true;
    ipcBridge.conversation.confirmation.remove.on(({ conversation_id, id }) => {
      const begun = written.get()[id];
      const text = begun && !replied.has(id) ? toText(begun) : '';
      if (text) updateSendBoxDraft(conversation_id, ({ content }) => ({ content: appendDraftText(content, text) }));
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
      replied.add(requestId);
      try {
        await send();
      } catch (error) {
        replied.delete(requestId);
        throw error;
      }
    }

    return [answer, setAnswer, reply] as const;
  };
}

function drop<State>(answers: Store<Answers<State>>, id: string): void {
  if (id in answers.get()) answers.update(({ [id]: _dropped, ...others }) => others);
}
