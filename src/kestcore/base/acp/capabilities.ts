import type { AvailableCommand } from '@agentclientprotocol/sdk/unstable';
import type { SlashCommand } from '../../../common/records/agent.ts';
import { isRecord } from '../../../common/values.ts';
import { allowTime } from '../waiting.ts';
import type { AgentConnection } from './connection.ts';
import { describeFailure, isAgentRefusal, needsSignIn } from './failure.ts';

const CLOSE_LIMIT_MS = 1_000;

export function capabilitiesOf({ handshake: { agentCapabilities: offered, _meta } }: AgentConnection) {
  const session = offered?.sessionCapabilities;
  return {
    prompt: { image: offered?.promptCapabilities?.image === true, audio: offered?.promptCapabilities?.audio === true },
    mcp: { http: offered?.mcpCapabilities?.http === true, sse: offered?.mcpCapabilities?.sse === true },
    canLoad: offered?.loadSession === true,
    canResume: Boolean(session?.resume),
    canFork: Boolean(session?.fork),
    canClose: Boolean(session?.close),
    canDelete: Boolean(session?.delete),
    tellsSignIn: isRecord(offered?._meta?.authStatus),
    // The protocol has no way to reach a running turn; this is the extension that agents announce for it.
    canSteer: isRecord(_meta?.steering) && _meta.steering.supported === true,
  };
}

/**
 * Opens a session. Some agents take the key among their variables only when they are told to sign in with it. That is
 * done for none that is signed in, as it takes the place of the account that the user has in a terminal.
 */
export async function openSession<Session>(
  { agent, handshake, keys }: AgentConnection,
  open: () => Promise<Session>,
): Promise<Session> {
  try {
    return await open();
  } catch (error) {
    const method = handshake.authMethods?.find(({ id }) => keys.some((key) => key.endsWith(id)));
    if (!method || !isAgentRefusal(error) || !needsSignIn(describeFailure(error))) throw error;
    await agent.request('authenticate', { methodId: method.id });
    return open();
  }
}

/** Lets the agent free a session, where it offers that; with `forget` also what it has stored of it. */
export async function closeSession(connection: AgentConnection, sessionId: string, { forget = false } = {}) {
  const { canClose, canDelete } = capabilitiesOf(connection);
  if (canClose) await allowTime(connection.agent.request('session/close', { sessionId }), CLOSE_LIMIT_MS);
  if (forget && canDelete) await allowTime(connection.agent.request('session/delete', { sessionId }), CLOSE_LIMIT_MS);
}

export function toSlashCommands(commands: readonly AvailableCommand[]): SlashCommand[] {
  return commands.map(({ name, description, input }) => ({ name, description, hint: input?.hint }));
}
