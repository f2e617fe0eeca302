const CONTROLS = ':is(input, button, a[href]):not(:disabled)';

/** The field to type in, else the current choice, else the first control. False while nothing can take the focus. */
export function focusFirstControl(popup: HTMLElement): boolean {
  if (popup.contains(document.activeElement)) return true;
  const current = popup.querySelector<HTMLElement>('[role="menuitemradio"][aria-checked="true"]:not(:disabled)');
  const target = popup.querySelector<HTMLElement>('input:not(:disabled)') ?? current ?? listControls(popup)[0] ?? popup;
  target.focus({ preventScroll: true });
  const list = current?.closest('[data-scrolls]');
  if (current && list) list.scrollTop = current.offsetTop - (list.clientHeight - current.offsetHeight) / 2;
  return document.activeElement === target;
}

/** True when the key was one that moves the focus. The ends wrap around. */
export function moveFocus(popup: HTMLElement, { key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>): boolean {
  const focused = document.activeElement;
  // A slider needs all of these keys but Tab, a text field Home and End.
  const ownKeys = focused?.matches('[type="range"]') ? /^(Arrow|Home|End)/ : /^(Home|End)/;
  if (focused instanceof HTMLInputElement && ownKeys.test(key)) return false;

  const controls = listControls(popup);
  const index = focused instanceof HTMLElement ? controls.indexOf(focused) : -1;
  const [next, previous] = [(index + 1) % controls.length, Math.max(index, 0) - 1];
  const target = { ArrowDown: next, ArrowUp: previous, Tab: shiftKey ? previous : next, Home: 0, End: -1 }[key];
  if (target !== undefined) controls.at(target)?.focus();
  return target !== undefined;
}

function listControls(popup: HTMLElement): HTMLElement[] {
  return [...popup.querySelectorAll<HTMLElement>(CONTROLS)];
}
