import { useEffect, useEffectEvent } from 'react';
import { useLocation } from 'react-router';
import { holdPage } from '../../../base/navigation/held-page.ts';
import { rememberPage } from '../../../base/navigation/navigation.ts';

/** On a phone the panel hides the chat, and the browser's way back leads there, not to the page before. */
export function useStepBack(isChatHidden: boolean, showChat: () => void): void {
  const { pathname } = useLocation();
  const stepBack = useEffectEvent(showChat);
  useEffect(() => {
    if (!isChatHidden) return;
    const isStillHere = rememberPage();
    return holdPage(() => {
      // Whoever chose another page goes there. A step in the history has changed the address by now.
      if (isStillHere()) return false;
      stepBack();
      return true;
    });
  }, [isChatHidden, pathname]);
}
