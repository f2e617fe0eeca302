import { isConnectionFailure } from '../values/error-message.ts';

/** Longer than a page lives on after its requests were cut off by a reload, which is to ask nothing more. */
const PAUSE_MS = 500;

/** For a request that may arrive twice without harm: asks once more when its answer was lost on the way. */
export async function askAgain<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask();
  } catch (error) {
    if (!isConnectionFailure(error)) throw error;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    return ask();
  }
}
