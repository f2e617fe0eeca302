/**
 * Runs in every frame of an embedded view, before the page's own scripts and in their world. It travels as its source
 * text, so it may use nothing from outside its own body.
 */
export function adaptPage(): void {
  // Nobody would see their dialogs. Without them, pages do what they do in other browsers.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(globalThis, name);
  }
  // Browsers offer the rest only to pages that came over a safe connection.
  if (!isSecureContext) return;
  Reflect.deleteProperty(MediaDevices.prototype, 'getDisplayMedia');

  // The view's own clipboard is not the person's, so the text goes to `watchView`.
  Clipboard.prototype.writeText = async (text) => {
    const isRefused = dispatchEvent(new CustomEvent('view-copy', { detail: String(text), cancelable: true }));
    if (isRefused) throw new DOMException('Write permission denied.', 'NotAllowedError');
  };
  Clipboard.prototype.write = async function write([item]) {
    const text = await item?.getType('text/plain');
    await this.writeText((await text?.text()) ?? '');
  };
}
