import { join, resolve } from 'node:path';
import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import type { AccountWorkspaces } from '../account/workspace.ts';
import { onFirstUse } from '../launch/on-first-use.ts';
import { logFailure } from '../log/failures.ts';
import { getDataPath } from '../platform/folders.ts';
import { installation } from '../platform/installation.ts';
import { provideOk } from './ok-answer.ts';

/** Answers the calls of the canvas, which starts at the first. Gives the function that stops it. */
export function provideCanvas(workspaces?: AccountWorkspaces): () => Promise<void> {
  const { open, openArtifact, publishArtifact } = ipcBridge.canvasEngine;
  let engine = onFirstUse(start);

  async function start() {
    const folder = join(workspaces?.currentAccountWorkspace().root ?? getDataPath(), 'canvas');
    const { startCanvasEngine } = await import('../canvas/engine.ts');
    // A packaged product names a folder of its resources.
    const pages = resolve(installation.resourcesPath, process.env.ORVEL_CANVAS_DIST || installation.canvasFolder);
    return startCanvasEngine(pages, folder);
  }

  async function stop(): Promise<void> {
    const stopping = engine;
    engine = onFirstUse(start);
    await (await stopping.peek())?.stop();
  }
  workspaces?.onAccountWorkspaceClosed(() => void stop().catch(logFailure('[Orvel] Failed to stop the canvas:')));

  provideOk(open, async () => (await engine.get()).openCanvasEngine());
  provideOk(openArtifact, async (ref) => (await engine.get()).openArtifactInCanvas(ref), 'CANVAS_RESULT_OPEN_FAILED');
  provideOk(
    publishArtifact,
    async (ref) => (await engine.get()).publishCanvasArtifact(ref),
    'CANVAS_RESULT_SAVE_FAILED',
  );

  return stop;
}
