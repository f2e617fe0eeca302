import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { isForeignNavigation, NavigationEchoTracker } from './echo-tracker.ts';
import type { BrowserWebviewProps } from './props.ts';

/** The address that a view shows, in step with its owner. `startOver` hears one that the owner has chosen. */
export function useAddress({ url, onUrlChange }: BrowserWebviewProps, startOver: (url: string) => void) {
  const [address, setAddress] = useState(url);
  const [tracker] = useState(() => new NavigationEchoTracker());
  // Reports come faster than renders.
  const latest = useRef(url);

  const follow = useEffectEvent((given: string) => {
    if (!isForeignNavigation(given, tracker) || given === latest.current) return;
    tracker.clear();
    latest.current = given;
    setAddress(given);
    startOver(given);
  });
  useEffect(() => follow(url), [url]);
  const tellOwner = useEffectEvent((shown: string) => onUrlChange?.(shown));
  useEffect(() => tellOwner(address), [address]);

  return {
    address,
    getAddress: () => latest.current,
    /** False when the view is there already. */
    moveTo(next: string): boolean {
      if (!next || next === latest.current) return false;
      tracker.record(next);
      latest.current = next;
      setAddress(next);
      return true;
    },
  };
}
