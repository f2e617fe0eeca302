import { type ReactNode, useEffect, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { PreviewRequest } from '../../../common/records/preview.ts';
import { useStore } from '../../base/react/store.ts';
import { subscribeEventBus } from '../events/event-bus.ts';
import { PreviewContext, previewStore } from './store.ts';

const RETRY_MS = 5_000;

/** Keeps the window's tabs stored and up to date, from the first time that a page can show them. */
export function PreviewProvider({ children }: { children: ReactNode }) {
  const isInUse = useStore(previewStore, (state) => state.scopeKey !== null || state.tabs.length > 0);
  const [failureCount, setFailureCount] = useState(0);
  useEffect(() => {
    if (!isInUse) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const following = import('./tabs/follow.ts').then(
      ({ followTabs }) => followTabs(),
      () => {
        // The network is away. Until it is back, what is typed into the tabs stands in this window only.
        timer = setTimeout(() => setFailureCount(failureCount + 1), RETRY_MS);
      },
    );
    return () => {
      clearTimeout(timer);
      void following.then((stop) => stop?.());
    };
  }, [isInUse, failureCount]);
  useEffect(() => {
    // On any page, since an agent may be at work in a conversation that is not on screen.
    const open = (request: PreviewRequest) =>
      void import('./requests.ts').then((module) => module.openRequested(request));
    const subscriptions = [
      ipcBridge.preview.open.on(open),
      subscribeEventBus('preview.open', ({ contentType, ...request }) =>
        open({ ...request, content_type: contentType }),
      ),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, []);
  return <PreviewContext value={true}>{children}</PreviewContext>;
}
