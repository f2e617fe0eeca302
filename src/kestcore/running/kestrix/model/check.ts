import type { ModelAccess, ProviderFailure } from '../../../base/acp/kestrix-contract.ts';
import { connectModel } from './ask.ts';
import { toModelError } from './failure.ts';

const TIMEOUT_MS = 30_000;

export async function checkModel(access: ModelAccess, signal: AbortSignal): Promise<ProviderFailure | undefined> {
  try {
    await connectModel(access)({
      instructions: 'You answer with one word.',
      messages: [{ role: 'user', content: 'Reply with the single word OK.' }],
      patienceMs: 0,
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
    return undefined;
  } catch (error) {
    return toModelError(error, access.apiKeys).failure;
  }
}
