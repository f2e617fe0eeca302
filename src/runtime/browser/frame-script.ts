import type { Protocol } from 'devtools-protocol';
import { parseRecord } from '../values.ts';
import { type Connection, ignoreIfGone, type Session } from './connection.ts';

interface FrameScript {
  /** Names a world of its own, out of reach for the scripts of the frames. */
  world: string;
  /** A function, as text. It gets the function through which it tells something, as JSON. */
  source: string;
  hear(news: Record<string, unknown>): void;
  /** For what else is to be heard of a page, or of a frame in a process of its own. */
  prepare?(session: Session): Promise<unknown>;
}

const BINDING = 'postFromFrame';

/** Runs a script in each frame of a page. One of another site has a process of its own, and has to be attached to. */
export async function runInFrames(connection: Connection, page: Session, script: FrameScript): Promise<void> {
  const { world, hear, prepare } = script;
  const source = `(${script.source})(${BINDING})`;

  function watch(session: Session): Promise<unknown> {
    session.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && hear(parseRecord(payload)));
    session.on('Target.attachedToTarget', (event) => void start(session, event).catch(ignoreIfGone));
    return Promise.all([
      session.send('Page.enable', {}),
      session.send('Runtime.enable'),
      prepare?.(session),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world }),
      // Without a filter: the browser stops workers and worklets too, and who is not told of them can't start them.
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  async function start(parent: Session, event: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { sessionId, targetInfo } = event;
    const target = connection.adopt(parent, sessionId);
    const isFrame = targetInfo.type === 'iframe';
    await Promise.all([isFrame && watch(target), target.send('Runtime.runIfWaitingForDebugger')]);
    // A service worker never rests while somebody is attached.
    if (!isFrame) await parent.send('Target.detachFromTarget', { sessionId });
  }
  await watch(page);
}
