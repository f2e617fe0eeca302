import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { join } from 'node:path';

export const ROOT = join(import.meta.dirname, '../..');

/** Runs a program in the checkout, with our terminal. Says whether it could be started and ended well. */
export async function run(command: string, args: readonly string[], env?: NodeJS.ProcessEnv): Promise<boolean> {
  const child = spawn(command, args, { cwd: ROOT, stdio: 'inherit', env: { ...process.env, ...env } });
  try {
    const [code] = await once(child, 'exit');
    return code === 0;
  } catch (error) {
    console.error(`${command} could not be started: ${error}`);
    return false;
  }
}

const TOOLS = {
  biome: '@biomejs/biome/bin/biome',
  knip: 'knip/bin/knip.js',
  tsc: 'typescript/bin/tsc',
  vite: 'vite/bin/vite.js',
};

/** By path and not by name, since the launchers in node_modules/.bin need a shell on Windows. */
export function toolPath(tool: keyof typeof TOOLS): string {
  return join(ROOT, 'node_modules', TOOLS[tool]);
}

export function runTool(tool: keyof typeof TOOLS, args: readonly string[]): Promise<boolean> {
  // Some tools keep compiled code, and would do so where other users of the machine can write.
  const env = { NODE_COMPILE_CACHE: join(homedir(), '.cache/orvel-rure/tools') };
  return run(process.execPath, [toolPath(tool), ...args], env);
}

export function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}
