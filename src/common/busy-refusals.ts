/** Why a conversation takes no message just now. All have the code CONFLICT, so their words tell them apart. */
export const BUSY_REFUSALS = {
  turnRunning: 'The conversation is already running a turn',
  beingDeleted: 'The conversation is being deleted',
  shuttingDown: 'The runtime is shutting down',
} as const;

// What a window looks for in a refusal. It also knows the same refusals in a longer sentence.
export const TURN_RUNNING_WORDS = /already (running|processing)/i;
export const RUNTIME_UNAVAILABLE_WORDS = /runtime is shutting down|is being deleted/i;
