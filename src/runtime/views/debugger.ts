/*
 * Gives a debugging client its own attachment to a page, apart from the one the view uses. Events
 * of the page and its frames flow through one emitter, marked with the session of the frame they
 * came from, and commands go back to the session that the client names. Commands that disturb the
 * page's size are followed by `restoreSize`.
 */
import { type Connection, ignoreIfGone, type Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { ViewDebugger } from '../types.ts';

/** An attachment of its own: a client expects to be told everything anew when it enables a domain. */
export async function attachDebugger(
  connection: Connection,
  targetId: string,
  restoreSize: () => Promise<void>,
  onInput: () => void,
): Promise<ViewDebugger> {
  const { browser } = connection;
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = connection.adopt(browser, sessionId);
  const events = new Emitter<{ event: [method: string, params: unknown, frameSession?: string] }>();
  const frames = new Map<string, Session>();
  let hasEmulated = false;

  // Calls itself for each attached target, so frames nested at any depth are heard too. The page's
  // own events carry no session id.
  function listen(session: Session, frameSession?: string): void {
    session.on('event', (method, params) => events.emit('event', method, params, frameSession));
    session.on('Target.attachedToTarget', ({ sessionId: id }) => {
      const frame = connection.adopt(session, id);
      frames.set(id, frame);
      frame.on('detached', () => frames.delete(id));
      listen(frame, id);
    });
  }
  listen(page);

  return {
    on: (name, listener) => events.on(name, listener),
    hasFrameSession: (id) => frames.has(id),
    async send(method, params, frameSession) {
      const session = frameSession === undefined ? page : frames.get(frameSession);
      if (!session) throw new Error('The frame is gone');
      if (method.startsWith('Input.')) onInput();
      // Stays true once set, and is set before the command runs, so that `detach` restores the
      // size even if the override failed halfway.
      hasEmulated ||= method === 'Emulation.setDeviceMetricsOverride';
      try {
        return await session.forward(method, params);
      } catch (cause) {
        // Drops the method name in front of the message. `Object(cause)` keeps this from throwing
        // when the cause is null or undefined.
        throw new Error(String(Object(cause).message).replace(`${method}: `, ''), { cause });
      } finally {
        // These put the page back to the size that their own attachment knows of, which is not the view's.
        if (method === 'Page.captureScreenshot' || method === 'Emulation.clearDeviceMetricsOverride')
          await restoreSize();
      }
    },
    async detach() {
      await browser.send('Target.detachFromTarget', { sessionId }).catch(ignoreIfGone);
      if (hasEmulated) await restoreSize();
    },
  };
}
