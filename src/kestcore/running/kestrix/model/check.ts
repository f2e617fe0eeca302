import { jsonSchema } from 'ai';
import type { ModelAccess, ProviderFailure } from '../../../base/acp/kestrix-contract.ts';
import { connectModel } from './ask.ts';
import { toModelError } from './failure.ts';

/** As long as a chat waits: a local model may have to be loaded first. */
const TIMEOUT_MS = 5 * 60_000;

export async function checkModel(access: ModelAccess, signal: AbortSignal): Promise<ProviderFailure | undefined> {
  try {
    await connectModel(access)({
      instructions: 'You are tested for whether you can answer and be given tools.',
      // Some models answer, but take no tools, without which they are of no use in a chat.
      tools: {
        UpdatePlan: { description: 'Show a plan', inputSchema: jsonSchema({ type: 'object', properties: {} }) },
      },
      messages: [{ role: 'user', content: 'Reply with the single word OK.' }],
      patienceMs: 0,
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
    return undefined;
  } catch (error) {
    return toModelError(error, access.apiKeys).failure;
  }
}
