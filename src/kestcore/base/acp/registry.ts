import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../../common/values.ts';
import { findRunning } from './noted-groups.ts';
import type { ProcessGroup } from './process-group.ts';
import { groupsBelow, listProcesses, signalGroups } from './processes.ts';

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
  const entries = new Map<ProcessGroup, object[]>();

  function write(): void {
    try {
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.new`, JSON.stringify({ version: 1, processes: [...entries.values()].flat() }));
      renameSync(`${file}.new`, file);
    } catch (error) {
      // The file is a safety net; agents work without it.
      console.warn('[acp] The process registry could not be written:', error);
    }
  }

  /** Lists the process's groups for as long as anything runs in them. */
  function track(group: ProcessGroup, owner: Owner): void {
    group.watchGroups((groups) => {
      const listed = groups.map(({ id, startedAtMs }) => ({
        pid: id,
        ...owner,
        registered_at_ms: startedAtMs,
        process_group_id: id,
      }));
      if (listed.length > 0) entries.set(group, listed);
      else entries.delete(group);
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
  const bootedAtMs = Date.now() - uptime() * 1_000;
  const leftovers = (registrySchema.safeParse(parseJson(registryText)).data?.processes ?? [])
    .filter(({ registered_at_ms }) => registered_at_ms > bootedAtMs)
    .map(({ pid, registered_at_ms }) => ({ id: pid, startedAtMs: registered_at_ms }));
  if (leftovers.length === 0) return;
  const processes = await listProcesses();
  for (const id of findRunning(leftovers, processes)) signalGroups(groupsBelow(id, processes), 'SIGKILL');
}
