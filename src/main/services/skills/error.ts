/*
 * Gives market failures a code, and turns a promise into a result that holds either its data or
 * such a code.
 */
import { ZodError } from 'zod';
import type { MarketCallResult, MarketErrorCode } from '../../../common/records/skill-market.ts';
import { errorMessage } from '../../../common/values.ts';

export class MarketError extends Error {
  readonly code: MarketErrorCode;

  constructor(code: MarketErrorCode) {
    super(code);
    this.code = code;
  }
}

export async function marketResult<Data>(operation: Promise<Data>): Promise<MarketCallResult<Data>> {
  try {
    return { ok: true, data: await operation };
  } catch (error) {
    if (error instanceof MarketError) return { ok: false, error: error.code };
    console.warn(`[SkillMarket] ${errorMessage(error)}`);
    // Failures without a code of their own, such as a timeout or an answer that is not JSON, count
    // as network.
    return { ok: false, error: error instanceof ZodError ? 'invalid' : 'network' };
  }
}
