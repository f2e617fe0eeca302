import type { Confirmation } from '../../../../common/records/confirmation.ts';
import type { StreamFrameBody } from '../../../../common/records/stream.ts';
import { ApiError } from '../../../base/errors.ts';
import type { OpenRequest, Reply } from './open-request.ts';

interface Waiting {
  confirmation: Confirmation;
  answer(reply: Reply): void;
  withdraw(): void;
}

interface Windows {
  timeOfNext(): number;
  show(frame: StreamFrameBody, confirmation: Confirmation): void;
  remove(id: string): void;
}

/** The requests that block the agent in one turn. They live here, so they outlast any window. */
export function createRequestDesk(windows: Windows) {
  const waiting = new Map<string, Waiting>();

  /** Resolves with the user's decision, or as cancelled when `withdrawn` fires first. */
  function ask<Response>(request: OpenRequest<Response>, withdrawn: AbortSignal): Promise<Response> {
    if (withdrawn.aborted) return Promise.resolve(request.cancelled);
    const confirmation = { ...request.confirmation, created_at: windows.timeOfNext() };
    const decision = Promise.withResolvers<Response>();

    function settle(response: Response): void {
      if (waiting.delete(confirmation.id)) windows.remove(confirmation.id);
      decision.resolve(response);
    }
    function answer(reply: Reply): void {
      const response = request.interpret(reply);
      if (response === undefined) throw new ApiError('BAD_REQUEST', 'The answer does not fit the request');
      settle(response);
    }
    const withdraw = () => settle(request.cancelled);

    waiting.set(confirmation.id, { confirmation, answer, withdraw });
    withdrawn.addEventListener('abort', withdraw, { once: true });
    windows.show(request.frame, confirmation);
    return decision.promise;
  }

  function withdrawAll(): void {
    for (const request of waiting.values()) request.withdraw();
  }

  return {
    ask,
    withdrawAll,
    find: (id: string) => waiting.get(id),
    list: () => [...waiting.values()].map(({ confirmation }) => confirmation),
    count: () => waiting.size,
  };
}
