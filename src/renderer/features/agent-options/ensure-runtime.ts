import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { shareInFlight } from './parts/in-flight.ts';

/** Starts the conversation's agent, or confirms that it runs. Views that ask together share one request. */
export const ensureConversationRuntime = shareInFlight((conversation_id) =>
  ipcBridge.conversation.ensureRuntime.invoke({ conversation_id }),
);
