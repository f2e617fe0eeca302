/*
 * Lets several mounted composers share one shortcut, so that a key press toggles a single button.
 * Each enabled button puts itself into a module-wide list and listens on the window; for one press
 * all those listeners run, and each looks up the chosen button and acts if that is its own.
 * Turning it off or unmounting takes the button out again.
 */
import { useEffect, useEffectEvent, useRef } from 'react';

export const PANEL = '.sendbox-panel';

const buttons: HTMLElement[] = [];
let lastUsed: HTMLElement | undefined;

/** Ctrl+M or Cmd+M acts on the composer that has the focus, else on the one whose button was used last. */
export function useSpeechShortcut(isOn: boolean, toggle: () => void) {
  const ref = useRef<HTMLButtonElement>(null);
  const onShortcut = useEffectEvent(toggle);

  useEffect(() => {
    const button = ref.current;
    if (!button || !isOn) return;
    const listening = new AbortController();
    const markUsed = () => {
      lastUsed = button;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.code !== 'KeyM' || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.repeat) return;
      const panel = document.activeElement?.closest(PANEL);
      const chosen = panel
        ? buttons.find((one) => panel.contains(one))
        : (buttons.find((one) => one === lastUsed) ?? buttons[0]);
      // A focused panel without a listed button chooses nothing, and the key keeps its usual
      // effect.
      if (chosen !== button) return;
      event.preventDefault();
      markUsed();
      onShortcut();
    };
    buttons.push(button);
    for (const type of ['pointerenter', 'focus', 'click'])
      button.addEventListener(type, markUsed, { signal: listening.signal });
    window.addEventListener('keydown', onKeyDown, { signal: listening.signal });
    return () => {
      listening.abort();
      buttons.splice(buttons.indexOf(button), 1);
    };
  }, [isOn]);

  return ref;
}
