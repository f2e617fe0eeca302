import { useEffect } from 'react';
import { createKeptState } from '../../../state/messages/kept-state.ts';

const useChoice = createKeptState<boolean | undefined>(undefined);

/**
 * Whether something is unfolded: the reader's choice, and `byDefault` until there is one. It outlasts scrolling, so
 * that a row comes back as high as it left. What `isForced` has opened stays open afterwards.
 */
export function useUnfolded(key: string, byDefault = false, isForced = false) {
  const [choice, setChoice] = useChoice(key);
  useEffect(() => {
    if (isForced) setChoice(true);
  }, [isForced, setChoice]);
  return [choice ?? byDefault, setChoice] as const;
}
