import { join, resolve } from 'node:path';
import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import { onFirstUse } from '../launch/on-first-use.ts';
import { getDataPath } from '../platform/folders.ts';
import { installation } from '../platform/installation.ts';
import { provideOk } from './ok-answer.ts';

/** Answers the calls of the canvas, which starts at the first. Gives the function that stops it. */
export function provideCanvas(): () => Promise<void> {
  const { open, openArtifact, publishArtifact } = ipcBridge.canvasEngine;
  const engine = onFirstUse(async () => {
    const { startCanvasEngine } = await import('../canvas/engine.ts');
    // A packaged product names a folder of its resources.
    const folder = resolve(installation.resourcesPath, process.env.ORVEL_CANVAS_DIST || installation.canvasFolder);
    return startCanvasEngine(folder, join(getDataPath(), 'canvas'));
  });

  provideOk(open, async () => (await engine.get()).openCanvasEngine());
  provideOk(openArtifact, async (ref) => (await engine.get()).openArtifactInCanvas(ref), 'CANVAS_RESULT_OPEN_FAILED');
  provideOk(
    publishArtifact,
    async (ref) => (await engine.get()).publishCanvasArtifact(ref),
    'CANVAS_RESULT_SAVE_FAILED',
  );

  return async () => (await engine.peek())?.stop();
}
