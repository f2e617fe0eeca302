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
    Promise.all(Array.from(input.files ?? [], (file) => getHostApi()?.getPathForFile?.(file)))
      .then((paths) => onChosen(paths.flatMap((path) => path || [])))
      .catch(toastFailure('common.failed'));
  });
  input.click();
}
