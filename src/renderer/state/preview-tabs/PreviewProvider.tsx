import { type ReactNode, useEffect } from 'react';
import { useStore } from '../../base/react/store.ts';
import { PreviewContext, previewStore } from './store.ts';

/** Keeps the window's tabs stored and up to date, from the first time that a page can show them. */
export function PreviewProvider({ children }: { children: ReactNode }) {
  const isInUse = useStore(previewStore, (state) => state.scopeKey !== null || state.tabs.length > 0);
  useEffect(() => {
    if (!isInUse) return;
    const following = import('./tabs/follow.ts').then(({ followTabs }) => followTabs());
    return () => void following.then((stop) => stop());
  }, [isInUse]);
  return <PreviewContext value={true}>{children}</PreviewContext>;
}
