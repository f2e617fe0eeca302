import { getHostApi } from '../../../../common/host-interface.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { copyText } from '../../../base/platform/clipboard.ts';

/** What a page asks of the machine. It gets it only right after the user has touched that page. */

export function isUserAt(keys: HTMLElement | null): boolean {
  return document.activeElement === keys && navigator.userActivation.isActive;
}

export function copyForPage(text: string): void {
  copyText(text).catch(toastFailure('common.failed'));
}

export function chooseFilesForPage(multiple: boolean, onChosen: (paths: string[]) => void): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', multiple });
  input.addEventListener('change', () => {
    findPaths(input.files).then(onChosen).catch(toastFailure('common.failed'));
  });
  input.click();
}

/** Files that a page has made have none. */
export async function findPaths(files: FileList | null): Promise<string[]> {
  const paths = await Promise.all(Array.from(files ?? [], (file) => getHostApi()?.getPathForFile?.(file)));
  return paths.flatMap((path) => path || []);
}
