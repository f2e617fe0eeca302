import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';

const missingTool = ['Xvfb', 'openbox', 'wmctrl'].find((tool) => spawnSync(tool, ['-help']).error);

/** The options of a test that needs `startDisplay`. */
export const NEEDS_DISPLAY = { skip: missingTool && `${missingTool} is not installed` };

/** An X display with a window manager. `name` is for the variable DISPLAY. */
export async function startDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1600x1000x24']);
  const name = `:${String(await once(server.stdout, 'data')).trim()}`;
  // The window manager ends with its display.
  await once(spawn('openbox', ['--startup', 'echo ready'], { env: { ...process.env, DISPLAY: name } }).stdout, 'data');
  return { name, [Symbol.dispose]: () => void server.kill() };
}
