/** Why a conversation takes no message just now. All have the code CONFLICT, so their words tell them apart. */
export const BUSY_REFUSALS = {
  turnRunning: 'The conversation is already running a turn',
  beingDeleted: 'The conversation is being deleted',
  shuttingDown: 'The runtime is shutting down',
} as const;
