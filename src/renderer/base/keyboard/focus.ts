import { touchScreen } from '../platform/media-query.ts';
import { awaitField } from './typed-ahead.ts';

let suppressedUntil = 0;

/** Where a file is only shown, nobody writes. */
export const EDITOR = '[contenteditable="true"]:not([aria-readonly="true"])';
const FIELDS = `input:enabled:not([type="checkbox"], [type="radio"], [type="file"]), textarea:enabled, ${EDITOR}`;

/** The text into which the next key goes: a field, an editor, or whatever a foreign page makes of it. */
export function getTextInUse(): Element | undefined {
  const { activeElement } = document;
  return activeElement?.matches(`${FIELDS}, iframe`) ? activeElement : undefined;
}

export function blurActiveElement(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/**
 * For whatever opens a view with a text of its own: until its code has come, what is typed would go on in the text that
 * has the focus, and Enter would send it. Returns what had the focus, and should have it again in the end.
 */
export function leaveFocus(): Element | null {
  const left = document.activeElement;
  blurActiveElement();
  awaitField();
  return left;
}

/** Keeps the composer from taking the keyboard right after the person opened something else. */
export function suppressAutoFocus(durationMs = 700): void {
  suppressedUntil = Date.now() + Math.max(0, durationMs);
}

export function isAutoFocusSuppressed(): boolean {
  return Date.now() < suppressedUntil;
}

/** A ref for what holds a form. A touch screen's keyboard would cover half of it, and there the person taps a field. */
export function focusFirstField(container: HTMLElement | null): void {
  if (!container || touchScreen.get() || container.contains(document.activeElement)) return;
  container.querySelector<HTMLElement>(FIELDS)?.focus({ preventScroll: true });
}
