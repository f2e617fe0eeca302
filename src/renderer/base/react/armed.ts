import { type UIEvent, useEffect, useState } from 'react';

/** The second half of a double click comes within half a second. */
const ARMING_DELAY_MS = 500;

/**
 * For buttons where one press lets somebody in, allows something or throws words away. The next row or request may slip
 * under the pointer, so what has just come to its place takes no click: that was meant for what stood there before.
 */
export function useArmed(place: string | number) {
  const [armedPlace, setArmedPlace] = useState<string | number>();
  useEffect(() => {
    const timer = setTimeout(() => setArmedPlace(place), ARMING_DELAY_MS);
    return () => clearTimeout(timer);
  }, [place]);

  const isArmed = armedPlace === place;
  return (press: () => void) => ({
    'aria-disabled': !isArmed || undefined,
    onClick(event: UIEvent) {
      const isFromKeyboard = event.detail === 0;
      // The first half of a double click has pressed this button, or has closed a menu that lay over it.
      const isSecondHalf = event.detail > 1;
      if (isFromKeyboard || (isArmed && !isSecondHalf)) press();
    },
  });
}
