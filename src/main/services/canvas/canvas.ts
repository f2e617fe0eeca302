/*
 * Connects the canvas calls of the IPC bridge to an engine that is loaded and started when one of
 * them first needs it. The engine sits in a variable that stopping replaces, so the handlers read
 * it anew at each call. After an account workspace closes, the next call starts another engine in
 * the folder that is current by then.
 */
import { join, resolve } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { provideOk } from '../../base/bridge/ok-answer.ts';
import { onFirstUse } from '../../base/launch/on-first-use.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getDataPath } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import type { AccountWorkspaces } from '../account/workspace.ts';

/** Answers the calls of the canvas, which starts at the first. Gives the function that stops it. */
export function provideCanvas(workspaces?: AccountWorkspaces): () => Promise<void> {
  const { open, openArtifact, openPicture, publishArtifact } = ipcBridge.canvasEngine;
  let engine = onFirstUse(start);

  async function start() {
    // Looked up at each start and not once, since the account may have changed in between.
    const folder = join(workspaces?.currentAccountWorkspace().root ?? getDataPath(), 'canvas');
    const { startCanvasEngine } = await import('./engine.ts');
    // A packaged product names a folder of its resources.
    const pages = resolve(installation.resourcesPath, process.env.ORVEL_CANVAS_DIST || installation.canvasFolder);
    // An absolute ORVEL_CANVAS_DIST is used as it stands; a relative one is looked up below the
    // resources.
    return startCanvasEngine(pages, folder);
  }

  async function stop(): Promise<void> {
    const stopping = engine;
    // Replaced before the wait, so that a call arriving meanwhile starts a new engine and does not
    // get the one that is stopping.
    engine = onFirstUse(start);
    // If no engine was started, there is nothing to stop.
    await (await stopping.peek())?.stop();
  }
  workspaces?.onAccountWorkspaceClosed(() => void stop().catch(logFailure('[Orvel] Failed to stop the canvas:')));

  provideOk(open, async () => (await engine.get()).openCanvasEngine());
  provideOk(openArtifact, async (ref) => (await engine.get()).openArtifactInCanvas(ref), 'CANVAS_RESULT_OPEN_FAILED');
  provideOk(openPicture, async (picture) => (await engine.get()).openPictureInCanvas(picture));
  provideOk(
    publishArtifact,
    async (ref) => (await engine.get()).publishCanvasArtifact(ref),
    'CANVAS_RESULT_SAVE_FAILED',
  );

  return stop;
}
