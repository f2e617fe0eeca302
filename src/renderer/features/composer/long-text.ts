import { findDirection, RIGHT_TO_LEFT } from '../../base/values/text.ts';

/** From here on a composer leaves out what would freeze the window, such as a second copy of the text for its colours. */
const LONG_TEXT_LENGTH = 50_000;

const BEGINS_RIGHT_TO_LEFT = new RegExp(`^\\P{L}*${RIGHT_TO_LEFT.source}`, 'u');

export function isLongText(text: string): boolean {
  return text.length >= LONG_TEXT_LENGTH;
}

/**
 * Not left to `dir="auto"`: with that, Chromium reads the whole text again for each line that comes or goes, and needs
 * half a minute to paste or delete 70,000 lines.
 */
export function getWritingDirection(text: string): 'ltr' | 'rtl' {
  return BEGINS_RIGHT_TO_LEFT.test(text) || findDirection(text) === 'rtl' ? 'rtl' : 'ltr';
}

/** Whether each line may have a direction of its own, for which the browser looks at its first letter only. */
export function canPartLines(text: string): boolean {
  return (
    !isLongText(text) &&
    text.split('\n').every((line) => BEGINS_RIGHT_TO_LEFT.test(line) || findDirection(line) === 'auto')
  );
}
