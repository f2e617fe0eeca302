import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { AGENT_PROCESS_REGISTRY_FILE } from '../../src/common/backend-protocol.ts';
import { writeFiles } from './temporary-folder.ts';

/** A process in a group of its own that runs the shell command `setUp` and then waits. Answers its id. */
export async function startIdleProcess(t: TestContext, setUp = ':'): Promise<number> {
  const child = spawn('sh', ['-c', `${setUp}; echo; read line`], { detached: true });
  t.after(() => child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  return Number(child.pid);
}

/** Writes the agent registry as a backend would have left it, and answers its path. */
export function registerAgents(dataDir: string, entries: Record<string, unknown>[]): string {
  const defaults = { conversation_id: 'conversation', agent_type: 'acp', registered_at_ms: Date.now() };
  const processes = entries.map((entry) => ({ ...defaults, ...entry }));
  writeFiles(dataDir, { [AGENT_PROCESS_REGISTRY_FILE]: JSON.stringify({ version: 1, processes }) });
  return join(dataDir, AGENT_PROCESS_REGISTRY_FILE);
}
