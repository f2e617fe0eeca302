/** The browser reads the address after the click, and may first ask where to save. */
const ADDRESS_LIFETIME_MS = 60_000;

export function downloadTextFile(text: string, fileName: string, type = 'text/plain;charset=utf-8'): void {
  downloadBlob(new Blob([text], { type }), fileName);
}

export function downloadBlob(blob: Blob, fileName: string): void {
  const href = URL.createObjectURL(blob);
  const link = Object.assign(document.createElement('a'), { href, download: fileName });
  document.body.append(link);
  try {
    link.click();
  } finally {
    link.remove();
    setTimeout(() => URL.revokeObjectURL(href), ADDRESS_LIFETIME_MS);
  }
}
