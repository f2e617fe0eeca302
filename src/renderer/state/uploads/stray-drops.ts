import { useEffect } from 'react';
import { isDialogOpen } from '../../base/keyboard/dialogs.ts';
import { findComposer } from './use-paste-service.ts';

/** What is dragged from this page, such as a picture that was to be clicked, is a file to some browsers, too. */
const OWN_DRAG = 'application/x-own-drag';

/** A browser opens a file that nobody takes, some in the application's place. So it goes to the chat's composer. */
export function useNoStrayDrops(): void {
  useEffect(() => {
    const listening = new AbortController();
    function markOwn({ dataTransfer }: DragEvent): void {
      if (dataTransfer?.types.includes('Files')) dataTransfer.setData(OWN_DRAG, 'yes');
    }
    function take(event: DragEvent): void {
      const { dataTransfer, target } = event;
      const isTaken = event.defaultPrevented || (target instanceof Element && target.matches('input[type="file"]'));
      if (isTaken || !dataTransfer?.types.includes('Files') || dataTransfer.types.includes(OWN_DRAG)) return;
      event.preventDefault();
      const composer = target instanceof Element && !isDialogOpen() ? findComposer(target) : undefined;
      dataTransfer.dropEffect = composer ? 'copy' : 'none';
      if (event.type === 'dragover' || !composer || event.composedPath().includes(composer)) return;
      composer.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
    }
    window.addEventListener('dragstart', markOwn, listening);
    window.addEventListener('dragover', take, listening);
    window.addEventListener('drop', take, listening);
    return () => listening.abort();
  }, []);
}
