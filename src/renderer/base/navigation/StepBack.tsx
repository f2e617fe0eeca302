import { useEffect, useEffectEvent } from 'react';
import { useLocation } from 'react-router';
import { useIsMobile } from '../viewport/layout-context.ts';
import { holdPage } from './held-page.ts';
import { rememberPage } from './navigation.ts';

interface Props {
  onBack(): void;
}

/** For what hides the page of a phone: while this is mounted, the way back leads from there to the page. */
export function StepBack(props: Props) {
  return useIsMobile() && <HeldStep {...props} />;
}

function HeldStep({ onBack }: Props) {
  const { pathname } = useLocation();
  const stepBack = useEffectEvent(onBack);
  useEffect(() => {
    const isStillHere = rememberPage();
    return holdPage(() => {
      // Whoever chose another page goes there. A step in the history has changed the address by now.
      if (isStillHere()) return false;
      stepBack();
      return true;
    });
  }, [pathname]);
  return null;
}
