import { ipcBridge } from '../../../common/api/ipc-bridge.ts';

const ACTIVE_LEASE_INTERVAL_MS = 30_000;

type Page = Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>;

/** Tells the backend that the conversation is on screen, so that its agent is not ended for being idle. */
export function holdActiveLease(
  conversation_id: string,
  page: Page = document,
  send = ipcBridge.conversation.activeLease.invoke,
): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;

  function renew(): void {
    // The next tick sends again.
    send({ conversation_id }).catch(() => {});
  }

  function followVisibility(): void {
    clearInterval(timer);
    if (page.visibilityState === 'hidden') return;
    renew();
    timer = setInterval(renew, ACTIVE_LEASE_INTERVAL_MS);
  }

  followVisibility();
  page.addEventListener('visibilitychange', followVisibility);
  return () => {
    page.removeEventListener('visibilitychange', followVisibility);
    clearInterval(timer);
  };
}
