import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { needsLinuxTools } from './tools.ts';

/** The options of a test that needs `startDisplay`. */
export const NEEDS_DISPLAY = needsLinuxTools('Xvfb', 'openbox', 'wmctrl');

/** An X display with a window manager. `name` is for the variable DISPLAY. */
export async function startDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1600x1000x24']);
  const name = `:${String(await once(server.stdout, 'data')).trim()}`;
  // The window manager ends with its display.
  await once(spawn('openbox', ['--startup', 'echo ready'], { env: { ...process.env, DISPLAY: name } }).stdout, 'data');
  return { name, [Symbol.dispose]: () => void server.kill() };
}
