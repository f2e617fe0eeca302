import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Emitter } from '../emitter.ts';
import type { WindowEvents } from '../types.ts';

/** A window's developer tools. They are a target of their own, which the person may close as well. */
export function createDevtools(browser: Session, targetId: string, events: Emitter<WindowEvents>) {
  let toolsId: string | undefined;

  function setToolsId(id: string | undefined): void {
    const wasOpen = toolsId !== undefined;
    toolsId = id;
    if (wasOpen !== (id !== undefined)) events.emit('devtools-changed', !wasOpen);
  }

  const stopListening = browser.on('Target.targetDestroyed', (target) => {
    if (target.targetId === toolsId) setToolsId(undefined);
  });
  events.on('closed', stopListening);

  return {
    isOpen: () => toolsId !== undefined,
    async setOpen(isOpen: boolean): Promise<boolean> {
      if (isOpen && !toolsId) {
        // An older browser lacks the command; its tools stay closed.
        setToolsId((await browser.send('Target.openDevTools', { targetId }).catch(ignoreIfGone))?.targetId);
      } else if (!isOpen && toolsId) {
        await browser.send('Target.closeTarget', { targetId: toolsId }).catch(ignoreIfGone);
        setToolsId(undefined);
      }
      return toolsId !== undefined;
    },
  };
}
