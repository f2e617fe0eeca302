import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../../common/values.ts';
import { groupsBelow, listProcesses, type ProcessGroup, signalGroups } from './process-group.ts';

// `ps` tells ages in whole seconds, and a process is registered a moment after it started.
const START_TOLERANCE_MS = 5_000;

const registrySchema = z.object({
  processes: z.array(z.object({ pid: z.int().min(2), registered_at_ms: z.number() })),
});

interface Owner {
  conversation_id: string;
  agent_type: string;
}

export type ProcessRegistry = Awaited<ReturnType<typeof openProcessRegistry>>;

/** Keeps the file from which the host ends our agents when we cannot. Ends what a crashed backend left running. */
export async function openProcessRegistry(dataFolder: string) {
  const file = join(dataFolder, 'runtime', 'agent-process-registry.json');
  const entries = new Set<object>();

  function write(): void {
    try {
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.new`, JSON.stringify({ version: 1, processes: [...entries] }));
      renameSync(`${file}.new`, file);
    } catch (error) {
      // The file is a safety net; agents work without it.
      console.warn('[acp] The process registry could not be written:', error);
    }
  }

  /** Lists the group until its leader exits. */
  function track({ pid, exited }: ProcessGroup, owner: Owner): void {
    const entry = { pid, ...owner, registered_at_ms: Date.now(), process_group_id: pid };
    entries.add(entry);
    write();
    void exited.then(() => {
      entries.delete(entry);
      write();
    });
  }

  if (existsSync(file)) {
    await endLeftovers(readFileSync(file, 'utf8'));
    write();
  }
  return { track };
}

async function endLeftovers(registryText: string): Promise<void> {
  const leftovers = registrySchema.safeParse(parseJson(registryText)).data?.processes ?? [];
  if (leftovers.length === 0) return;
  const processes = await listProcesses();
  for (const { pid, registered_at_ms } of leftovers) {
    // By now the id may belong to an unrelated program; only the start time tells.
    const startedAtMs = processes.find((running) => running.pid === pid)?.startedAtMs;
    if (startedAtMs !== undefined && Math.abs(startedAtMs - registered_at_ms) <= START_TOLERANCE_MS) {
      signalGroups(groupsBelow(pid, processes), 'SIGKILL');
    }
  }
}
