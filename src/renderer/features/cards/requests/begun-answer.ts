import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { createStore, type Store, useStore } from '../../../base/react/store.ts';

/**
 * Makes a hook for what is typed into a request: it waits as long as the request, also while the person looks something
 * up in another conversation. It stays in memory, since a secret may be among it.
 */
export function createBegunAnswer<State>(initial: State) {
  const answers = new Map<string, Store<State>>();
  onSignOut(() => answers.clear());
  let isFollowing = false;

  function getAnswer(requestId: string): Store<State> {
    if (!isFollowing) ipcBridge.conversation.confirmation.remove.on(({ id }) => answers.delete(id));
    isFollowing = true;
    const answer = answers.get(requestId) ?? createStore(initial);
    answers.set(requestId, answer);
    return answer;
  }

  return function useBegunAnswer(requestId: string) {
    const answer = getAnswer(requestId);
    return [useStore(answer), answer.set] as const;
  };
}
