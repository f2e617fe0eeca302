import { join } from 'node:path';
import type { ModelAccess, ProviderFailure } from '../../base/acp/kestrix-contract.ts';
import { createJournals } from './session/journal.ts';

const ENTRY = join(import.meta.dirname, '../../../../dist/backend/kestrix.js');

const sessionsFolderOf = (dataDir: string) => join(dataDir, 'kestrix-sessions');

/** How to start the engine, which keeps its sessions below `dataDir`. */
export function kestrixCommand(dataDir: string): { command: string; args: string[] } {
  return { command: process.execPath, args: [ENTRY, sessionsFolderOf(dataDir)] };
}

/** Deletes what the engine has kept of a closed session. It need not run for that, and may be switched off. */
export function forgetSession(dataDir: string, sessionId: string): void {
  createJournals(sessionsFolderOf(dataDir)).remove(sessionId);
}

/** Makes one short request just as the engine would. The provider libraries are large, so they load only now. */
export async function testModel(access: ModelAccess, signal: AbortSignal): Promise<ProviderFailure | undefined> {
  const { checkModel } = await import('./model/check.ts');
  return checkModel(access, signal);
}
