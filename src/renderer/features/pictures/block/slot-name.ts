/*
 * Names a picture by its alternative text, else its file name, else a translated word.
 */
import { i18n } from '../../../base/language/i18n.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import type { ImageSlot } from '../slot.ts';

export function getSlotName({ alt, path = '' }: ImageSlot): string {
  // An empty text must fall through too, hence `||` and not `??`.
  return alt || getLastSegment(path) || i18n.t('preview.preview');
}
