import { uptime } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import type { AgentProcessEntry } from '../../../common/backend-protocol.ts';
import { isProcessId, readRegistry, resolveAgentProcessRegistryPath, writeRegistry } from './agent-registry.ts';
import { readProcessStartTime } from './process-start-time.ts';
import { isWindows, runTaskkill, type StopSignal, trySignal } from './process-tree.ts';

const TERM_GRACE_MS = 1_000;
const KILL_SETTLE_MS = 200;
const POLL_INTERVAL_MS = 20;
/** The system's start times are coarse, and its clock is corrected now and then. */
const START_TIME_TOLERANCE_MS = 5_000;

/** Ends the agents that the backend left behind. Never fails, so that shutting down goes on. */
export async function cleanupRegisteredAgentProcesses(dataDir: string): Promise<void> {
  try {
    await cleanUp(resolveAgentProcessRegistryPath(dataDir));
  } catch (error) {
    console.warn('[web-host] agent process cleanup failed; continuing shutdown', error);
  }
}

async function cleanUp(path: string): Promise<void> {
  const { processes } = await readRegistry(path);
  if (processes.length === 0) return;

  const agents: AgentProcessEntry[] = [];
  for (const entry of processes) if (!(await isOutdated(entry))) agents.push(entry);

  for (const agent of agents) await terminateRegisteredProcess(agent, 'SIGTERM');
  const stubborn = await waitForEnd(agents, TERM_GRACE_MS);
  for (const agent of stubborn) await terminateRegisteredProcess(agent, 'SIGKILL');
  const survivors = await waitForEnd(stubborn, KILL_SETTLE_MS);

  // Read again: whoever registered an agent in the meantime keeps its entry.
  const latest = await readRegistry(path);
  const finished = new Set(processes.filter((entry) => !survivors.includes(entry)).map((entry) => entry.pid));
  await writeRegistry(path, { ...latest, processes: latest.processes.filter((entry) => !finished.has(entry.pid)) });
}

/** After a crash or a reboot the ids of an entry may belong to unrelated programs. */
async function isOutdated(entry: AgentProcessEntry): Promise<boolean> {
  const bootedAt = Date.now() - uptime() * 1_000;
  const ids = new Set([entry.pid, groupOf(entry)]);
  const startTimes = [bootedAt, ...(await Promise.all([...ids].map(readProcessStartTime)))];
  return startTimes.some((time) => time !== undefined && time > entry.registered_at_ms + START_TIME_TOLERANCE_MS);
}

async function terminateRegisteredProcess(entry: AgentProcessEntry, signal: StopSignal): Promise<void> {
  if (isWindows) {
    if (trySignal(entry.pid, 0)) await runTaskkill(entry.pid, signal === 'SIGKILL');
  } else if (!trySignal(-groupOf(entry), signal)) {
    trySignal(entry.pid, signal);
  }
}

/** Answers those that are still alive at the limit. */
async function waitForEnd(agents: AgentProcessEntry[], limitMs: number): Promise<AgentProcessEntry[]> {
  const deadline = Date.now() + limitMs;
  while (Date.now() < deadline && agents.some(isRegisteredProcessTreeAlive)) await delay(POLL_INTERVAL_MS);
  return agents.filter(isRegisteredProcessTreeAlive);
}

function isRegisteredProcessTreeAlive(entry: AgentProcessEntry): boolean {
  return (!isWindows && trySignal(-groupOf(entry), 0)) || trySignal(entry.pid, 0);
}

function groupOf(entry: AgentProcessEntry): number {
  return isProcessId(entry.process_group_id) ? entry.process_group_id : entry.pid;
}
