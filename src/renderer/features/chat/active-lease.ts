import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';

const ACTIVE_LEASE_INTERVAL_MS = 30_000;

type Page = Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>;

const RENEWALS = {
  conversation: (conversation_id: string) => ipcBridge.conversation.activeLease.invoke({ conversation_id }),
  team: (team_id: string) => ipcBridge.team.activeLease.invoke({ team_id }),
};

/** Tells the backend what is on screen, so that its agents are not ended for being idle. */
export function useActiveLease({ type, id }: { type: keyof typeof RENEWALS; id: string }): void {
  useEffect(() => holdActiveLease(() => RENEWALS[type](id)), [type, id]);
}

export function holdActiveLease(send: () => Promise<unknown>, page: Page = document): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;

  function renew(): void {
    // The next tick sends again.
    send().catch(() => {});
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
