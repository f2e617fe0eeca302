let suppressedUntil = 0;

export function blurActiveElement(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Keeps the composer from taking the keyboard right after the person opened something else. */
export function suppressAutoFocus(durationMs = 700): void {
  suppressedUntil = Date.now() + Math.max(0, durationMs);
}

export function isAutoFocusSuppressed(): boolean {
  return Date.now() < suppressedUntil;
}
