import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate, useNavigationType } from 'react-router';
import { isOpen } from '../../../base/navigation/navigation.ts';
import { type GuidRouteState, parseGuidRouteState } from '../../../base/navigation/route-state.ts';

/** Hears of each navigation to the page before it is drawn, then takes the state out of the history entry. */
export function useRouteState(listener: (state: GuidRouteState, isArrival: boolean) => void): void {
  const { key, state, pathname, search, hash } = useLocation();
  const navigate = useNavigate();
  const isOwnReplacement = useNavigationType() === 'REPLACE' && !state;
  const heardKey = useRef<string>(undefined);

  const hear = useEffectEvent((entryKey: string) => {
    const isArrival = heardKey.current === undefined;
    if (entryKey === heardKey.current) return;
    heardKey.current = entryKey;
    if (isArrival || !isOwnReplacement) listener(parseGuidRouteState(state), isArrival);
  });
  useLayoutEffect(() => hear(key), [key]);

  useEffect(() => {
    if (state && isOpen(pathname)) void navigate({ pathname, search, hash }, { replace: true });
  }, [state, pathname, search, hash, navigate]);
}
