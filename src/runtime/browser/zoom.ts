import { join } from 'node:path';
import { createSerialQueue, pollUntil } from '../waiting.ts';
import { type Connection, ignoreIfGone, type Session } from './connection.ts';

const EXTENSION_FOLDER = join(import.meta.dirname, '../zoom-extension');
const WORKER_TIMEOUT_MS = 10_000;

/** False when this browser takes no extension. */
export type SetTrueZoom = (windowId: number, factor: number) => Promise<boolean>;

/** The extension costs a process, so it is loaded at the first change. The browser remembers the site's zoom. */
export function createTrueZoom(connection: Connection): SetTrueZoom {
  const enqueue = createSerialQueue();
  let worker: Promise<Session | undefined> | undefined;

  return (windowId, factor) =>
    enqueue(async () => {
      worker ??= startWorker(connection).catch(ignoreIfGone);
      const session = await worker;
      await session?.evaluate(`setWindowZoom(${windowId}, ${factor})`);
      return session !== undefined;
    });
}

async function startWorker({ browser, attach }: Connection): Promise<Session | undefined> {
  const { id } = await browser.send('Extensions.loadUnpacked', { path: EXTENSION_FOLDER });
  let worker: Session | undefined;
  const isReady = await pollUntil(async () => {
    const { targetInfos } = await browser.send('Target.getTargets', {});
    const target = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${id}/`));
    // While we are attached, the browser does not put the worker to sleep.
    if (target) worker ??= await attach(target.targetId);
    return (await worker?.evaluate('typeof setWindowZoom')) === 'function';
  }, WORKER_TIMEOUT_MS);
  return isReady ? worker : undefined;
}
