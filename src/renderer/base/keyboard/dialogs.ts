/** Whether a dialog covers the window. What the window's own keys do would then happen behind it, or undo it. */
export function isDialogOpen(): boolean {
  return [...document.querySelectorAll('[aria-modal="true"]')].some((dialog) => dialog.checkVisibility());
}
