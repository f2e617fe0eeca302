/*
 * Builds the picture list of a report, capped at three. Window captures become files directly;
 * picked and pasted ones go through a shared step that also skips files already listed. That step
 * returns a new array and leaves the given one unchanged, as React state requires.
 */
import type { WindowScreenshot } from '../screenshot.ts';

export const FEEDBACK_MAX_SCREENSHOTS = 3;
export const FEEDBACK_SCREENSHOT_ACCEPT = '.png,.jpg,.jpeg,.gif';

export interface ScreenshotItem {
  uid: string;
  file: File;
}

export function toPrefilledItems(screenshots: readonly WindowScreenshot[] = []): ScreenshotItem[] {
  const files = screenshots.map(({ data, filename, type }) => new File([data], filename, { type }));
  return files
    .slice(0, FEEDBACK_MAX_SCREENSHOTS)
    .map((file, index) => ({ uid: `prefilled-${Date.now()}-${index}`, file }));
}

/** A file dialog lets the person lift its filter, and a drop has none. */
export function addPicked(list: readonly ScreenshotItem[], files: readonly File[]): ScreenshotItem[] {
  const endings = FEEDBACK_SCREENSHOT_ACCEPT.split(',');
  const accepted = files.filter(({ name }) => endings.some((ending) => name.toLowerCase().endsWith(ending)));
  return add(list, accepted, `picked-${Date.now()}`);
}

export function addPasted(
  list: readonly ScreenshotItem[],
  images: readonly File[],
  now = new Date(),
): ScreenshotItem[] {
  const stamp = now.toISOString().replace(/[:.]/g, '-');
  const named = images.map((image, index) => {
    if (image.name) return image;
    // The ending comes from the type: 'image/jpeg' gives 'jpeg', and a type without a subtype
    // gives 'png'.
    const name = `pasted-screenshot-${stamp}-${index + 1}.${image.type.split('/')[1] || 'png'}`;
    return new File([image], name, { type: image.type });
  });
  return add(list, named, `pasted-${now.getTime()}`);
}

function add(list: readonly ScreenshotItem[], files: readonly File[], uidPrefix: string): ScreenshotItem[] {
  const next = [...list];
  for (const [index, file] of files.entries()) {
    // Compares with the growing list, not the given one, so duplicates within one batch are found
    // too. Name and size decide; the content is not read.
    const isListed = next.some((item) => item.file.name === file.name && item.file.size === file.size);
    if (isListed || next.length >= FEEDBACK_MAX_SCREENSHOTS) continue;
    next.push({ uid: `${uidPrefix}-${index}-${next.length}`, file });
  }
  return next;
}
