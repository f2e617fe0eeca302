import type { NewSessionRequest } from '@agentclientprotocol/sdk/unstable';
import {
  type AgentConnection,
  capabilitiesOf,
  describeFailure,
  isAgentRefusal,
  needsSignIn,
} from '../../../base/acp/service.ts';

export interface OpenedSession {
  sessionId: string;
  /** Holds the session's options. */
  answer: { _meta?: unknown };
}

/** Takes up the earlier session where the agent can, and begins a new one where it cannot. */
export async function resumeOrCreate(
  connection: AgentConnection,
  request: NewSessionRequest,
  sessionId: string | undefined,
): Promise<OpenedSession> {
  const { agent } = connection;
  const { canResume, canLoad } = capabilitiesOf(connection);
  if (sessionId !== undefined && (canResume || canLoad)) {
    try {
      // Loading replays the history, which nobody hears: the session has no client yet.
      const answer = await agent.request(canResume ? 'session/resume' : 'session/load', { ...request, sessionId });
      return { sessionId, answer: answer ?? {} };
    } catch (error) {
      if (!isAgentRefusal(error) || needsSignIn(describeFailure(error))) throw error;
      console.warn(`[sessions] The agent cannot resume session ${sessionId}, so a new one begins: ${error.message}`);
    }
  }
  const answer = await agent.request('session/new', request);
  return { sessionId: answer.sessionId, answer };
}
