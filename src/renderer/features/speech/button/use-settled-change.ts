import { useEffect, useEffectEvent, useRef } from 'react';

/** Runs the change at once and once only, as the stores of the drafts do. */
export type ChangeText = (change: (text: string) => string) => void;

/** While the text is being sent, what is heard waits, and joins it when that is settled. */
export function useSettledChange(onChange: ChangeText, isHeld: boolean): ChangeText {
  const held = useRef<Parameters<ChangeText>[0][]>([]);
  const flush = useEffectEvent(() => {
    for (const change of held.current.splice(0)) onChange(change);
  });
  useEffect(() => {
    if (!isHeld) flush();
    return flush;
  }, [isHeld]);

  return (change) => {
    if (isHeld) held.current.push(change);
    else onChange(change);
  };
}
