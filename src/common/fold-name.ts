/**
 * For finding a file or folder by what somebody types. A Mac keeps the "é" and "한" of a name in pieces, and keyboards
 * give them whole.
 */
export function foldName(text: string): string {
  return text.normalize('NFC').toLowerCase();
}
