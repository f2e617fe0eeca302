import { type Connection, ignoreIfGone, type Session } from '../browser/connection.ts';
import { parseRecord } from '../values.ts';
import { PAGE_FUNCTIONS } from './page-link.ts';

/** Out of reach for the scripts of the frames. */
const WORLD = 'window-frame';
const BINDING = 'postKey';
const WATCHER = `(() => {\n${PAGE_FUNCTIONS}\nblockBrowserActionsInFrame(${BINDING});\n})();`;

/**
 * A frame has the keys to itself while the person works in it, so Control+W in a document would close the whole
 * window. `pass` gets such a key instead. A frame in a process of its own has to be attached to.
 */
export async function watchFrameKeys(
  connection: Connection,
  page: Session,
  pass: (key: Record<string, unknown>) => void,
): Promise<void> {
  function watch(session: Session): Promise<unknown> {
    session.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && pass(parseRecord(payload)));
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = connection.adopt(session, sessionId);
      Promise.all([watch(frame), frame.send('Runtime.runIfWaitingForDebugger')]).catch(ignoreIfGone);
    });
    return Promise.all([
      session.send('Page.enable', {}),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: WATCHER, worldName: WORLD }),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ]);
  }
  await watch(page);
}
