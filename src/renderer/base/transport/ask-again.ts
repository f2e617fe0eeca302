import { isConnectionFailure } from '../values/error-message.ts';

/** For a request that may arrive twice without harm: asks once more when its answer was lost on the way. */
export async function askAgain<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask();
  } catch (error) {
    if (isConnectionFailure(error)) return ask();
    throw error;
  }
}
