import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { createStore, type Store, useStore } from '../../../base/react/store.ts';

/** Requests that end while no page is open are never told of, so their answers go when others take their place. */
const MAX_LEFT_ANSWERS = 20;

type Answers<State> = Readonly<Record<string, State>>;

/**
 * Makes a hook for what is typed into a request: it waits as long as the request, also over a look at another
 * conversation and a reload. Secrets stay in memory.
 */
export function createBegunAnswer<State>(key: string, initial: State, read: (left: unknown) => State) {
  const written = createWrittenStore<Answers<State>>(key, (left) =>
    Object.fromEntries(
      Object.entries(fieldsOf(left))
        .slice(-MAX_LEFT_ANSWERS)
        .map(([id, answer]) => [id, read(answer)]),
    ),
  );
  const secret = createStore<Answers<State>>({});
  onSignOut(() => {
    written.set({});
    secret.set({});
  });
  let isFollowing = false;

  function follow(): void {
    if (isFollowing) return;
    isFollowing = true;
    ipcBridge.conversation.confirmation.remove.on(({ id }) => {
      for (const answers of [written, secret]) drop(answers, id);
    });
  }

  return function useBegunAnswer(requestId: string, isSecret = false) {
    follow();
    const answers = isSecret ? secret : written;
    const answer = useStore(answers, (all) => all[requestId] ?? initial);
    return [answer, (next: State) => answers.update((all) => ({ ...all, [requestId]: next }))] as const;
  };
}

function drop<State>(answers: Store<Answers<State>>, id: string): void {
  if (id in answers.get()) answers.update(({ [id]: _dropped, ...others }) => others);
}
