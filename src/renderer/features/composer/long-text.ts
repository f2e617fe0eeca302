/** From here on a composer leaves out what would freeze the window, such as a second copy of the text for its colours. */
const LONG_TEXT_LENGTH = 50_000;

const BEGINS_RIGHT_TO_LEFT = /^\P{L}*[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/u;

export function isLongText(text: string): boolean {
  return text.length >= LONG_TEXT_LENGTH;
}

/**
 * What `dir="auto"` would find. With that, Chromium reads the whole text again for each line that comes or goes, and
 * needs half a minute to paste or delete 70,000 lines.
 */
export function getWritingDirection(text: string): 'ltr' | 'rtl' {
  return BEGINS_RIGHT_TO_LEFT.test(text) ? 'rtl' : 'ltr';
}
