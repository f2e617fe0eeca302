import { readFile, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { AGENT_PROCESS_REGISTRY_FILE, type AgentProcessEntry } from '../../../common/backend-protocol.ts';
import { hasErrorCode, isRecord } from '../../../common/values.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

export interface AgentProcessRegistry {
  version: unknown;
  processes: AgentProcessEntry[];
}

const EMPTY: AgentProcessRegistry = { version: 1, processes: [] };

let namesGiven = 0;

export function resolveAgentProcessRegistryPath(dataDir: string): string {
  return join(dataDir, AGENT_PROCESS_REGISTRY_FILE);
}

export async function readRegistry(path: string): Promise<AgentProcessRegistry> {
  try {
    const registry: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (!isRecord(registry)) throw new SyntaxError('The registry is not an object');
    const entries: unknown[] = Array.isArray(registry.processes) ? registry.processes : [];
    return { version: registry.version ?? 1, processes: entries.filter(isRegisteredProcess) };
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return EMPTY;
    if (!(error instanceof SyntaxError)) throw error;
    console.warn(`[web-host] agent process registry ${path} is corrupt; quarantining and continuing empty`, error);
    await quarantineCorruptRegistry(path);
    return EMPTY;
  }
}

/** A failure leaves the old registry as it was. */
export async function writeRegistry(path: string, registry: AgentProcessRegistry): Promise<void> {
  await WriteFile(path, `${JSON.stringify(registry, null, 2)}\n`);
}

/** To a signal, 0 and 1 mean our own group and every process that we may signal. */
export function isProcessId(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 1;
}

function isRegisteredProcess(value: unknown): value is AgentProcessEntry {
  return (
    isRecord(value) &&
    isProcessId(value.pid) &&
    typeof value.conversation_id === 'string' &&
    typeof value.agent_type === 'string' &&
    typeof value.registered_at_ms === 'number'
  );
}

async function quarantineCorruptRegistry(path: string): Promise<void> {
  try {
    await rename(path, join(dirname(path), `.${basename(path)}.corrupt.${uniqueSuffix()}`));
  } catch (error) {
    console.warn(`[web-host] failed to quarantine corrupt agent process registry ${path}`, error);
  }
}

function uniqueSuffix(): string {
  namesGiven += 1;
  return `${process.pid}.${namesGiven}`;
}
