export async function copyText(text: string): Promise<void> {
  if (typeof document === 'undefined') throw new Error('copyText requires a browser environment');
  if (navigator.clipboard && isSecureContext) return navigator.clipboard.writeText(text);
  copyThroughSelection(text);
}

/** Into the field with the focus, so that Undo takes it back. False where the browser cannot. */
export function insertText(text: string): boolean {
  // For "insertText" Chromium lays a text area out again at every line break: a thousand lines took seconds.
  const html = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const isTextArea = document.activeElement instanceof HTMLTextAreaElement;
  return (
    (isTextArea && document.execCommand('insertHTML', false, html)) || document.execCommand('insertText', false, text)
  );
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
