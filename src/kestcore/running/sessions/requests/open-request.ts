import type { AskAnswer, Confirmation, ConfirmationAnswer } from '../../../../common/records/confirmation.ts';
import type { StreamFrameBody } from '../../../../common/records/stream.ts';

/** Whatever a window may send back. Each kind of request makes of it what it can. */
export type Reply = ConfirmationAnswer | { answers: AskAnswer[] };

/** Something that an agent waits for the user to decide. */
export interface OpenRequest<Response> {
  /** The card, for the windows that are there now. */
  frame: StreamFrameBody;
  /** The same for a window that comes later. */
  confirmation: Confirmation;
  /** What the agent gets for this reply; nothing when the reply does not fit the request. */
  interpret(reply: Reply): Response | undefined;
  /** What the agent gets when nobody will reply any more. */
  cancelled: Response;
}

export function isRefusal(reply: Reply): boolean {
  if (typeof reply === 'object' && 'elicitation' in reply) return reply.elicitation.action === 'decline';
  const value = chosenValue(reply);
  return value === 'cancel' || value === 'reject';
}

export function chosenValue(reply: Reply): string | undefined {
  if (typeof reply === 'string') return reply;
  return 'value' in reply ? reply.value : undefined;
}
