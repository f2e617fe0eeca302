import { join } from 'node:path';
import type { ModelAccess, ProviderFailure } from '../../base/acp/kestrix-contract.ts';

const ENTRY = join(import.meta.dirname, '../../../../dist/backend/kestrix.js');

/** How to start the engine, which keeps its sessions below `dataDir`. */
export function kestrixCommand(dataDir: string): { command: string; args: string[] } {
  return { command: process.execPath, args: [ENTRY, join(dataDir, 'kestrix-sessions')] };
}

/** Makes one short request just as the engine would. The provider libraries are large, so they load only now. */
export async function testModel(access: ModelAccess, signal: AbortSignal): Promise<ProviderFailure | undefined> {
  const { checkModel } = await import('./model/check.ts');
  return checkModel(access, signal);
}
