export async function copyText(text: string): Promise<void> {
  if (typeof document === 'undefined') throw new Error('copyText requires a browser environment');
  if (navigator.clipboard && isSecureContext) return navigator.clipboard.writeText(text);
  copyThroughSelection(text);
}

/** The only way on a page served over plain HTTP. */
function copyThroughSelection(text: string): void {
  const focused = document.activeElement;
  const area = document.createElement('textarea');
  area.value = text;
  area.style.cssText = 'position: fixed; left: -9999px; top: -9999px';
  // An open dialog takes the focus back from anything outside it.
  (focused?.closest('[role="dialog"]') ?? document.body).append(area);
  try {
    area.focus({ preventScroll: true });
    area.select();
    if (!document.execCommand('copy')) throw new Error('execCommand copy returned false');
  } finally {
    area.remove();
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }
}
