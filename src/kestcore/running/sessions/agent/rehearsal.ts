import { homedir } from 'node:os';
import type { ApiConversation } from '../../../../common/records/conversation.ts';
import { type AgentConnection, capabilitiesOf, closeSession } from '../../../base/acp/service.ts';
import type { Doors } from '../doors.ts';
import { toProtocolServer } from './mcp-servers.ts';

const NOBODY: ApiConversation = { id: '', name: '', type: 'kestrix', created_at: 0, modified_at: 0, extra: {} };

/**
 * Opens a session with our own tools, and forgets it. Most of what the first one takes is loading and compiling, in the
 * engine as well as here, and that can be over before anybody waits for it.
 */
export async function rehearseSession(connection: AgentConnection, doors: Pick<Doors, 'gather'>): Promise<void> {
  const can = { ...capabilitiesOf(connection).mcp, stdio: false };
  const mcpServers = doors.gather(NOBODY).ownTools.flatMap(({ server }) => toProtocolServer(server, can) ?? []);
  const { sessionId } = await connection.agent.request('session/new', { cwd: homedir(), mcpServers });
  await closeSession(connection, sessionId, { forget: true });
}
