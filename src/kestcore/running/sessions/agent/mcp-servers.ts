import { isDeepStrictEqual } from 'node:util';
import type { McpServer } from '@agentclientprotocol/sdk/unstable';
import type { McpServerRef, McpServerStatus } from '../../../../common/records/mcp.ts';
import { readMcpStatuses } from '../../../base/acp/kestrix-contract.ts';
import { type AgentConnection, capabilitiesOf } from '../../../base/acp/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { throughRelay } from './own-tools.ts';

/** The conversation's MCP servers, as far as this agent can use them. Looked up anew, since addresses change. */
export async function chooseMcpServers(
  { doors, mcp }: Pick<SessionContext, 'doors' | 'mcp'>,
  { conversation, launch }: LaunchableConversation,
  connection: AgentConnection,
) {
  const { servers, ownTools } = doors.gather(conversation);
  const own = ownTools.map(({ server }) => (capabilitiesOf(connection).mcp.http ? server : throughRelay(server)));
  const refs = [...launch.sessionMcpServers, ...servers, ...own];
  const lookUp = () => Promise.all(mcp.forSession({ ids: launch.mcpServerIds, refs }).map(mcp.authorize));
  const chosen = await lookUp();
  const offers = chosen.map((ref) => ({ ref, server: toProtocolServer(ref, capabilitiesOf(connection).mcp) }));

  /** One was edited or deleted since, or has a new token. An agent takes its servers only when a session opens. */
  const haveChanged = async () => chosen.length > 0 && !isDeepStrictEqual(await lookUp(), chosen);

  /** Only kestrix tells how its servers started; for other agents "loaded" means that they took the server. */
  function statusesFrom(answerMeta: unknown): McpServerStatus[] {
    const reported = readMcpStatuses(answerMeta);
    return offers.map(({ ref: { id, name }, server }) => ({
      id,
      name,
      status: server ? 'loaded' : 'unsupported',
      ...reported?.find((status) => status.name === name),
    }));
  }

  return { servers: offers.flatMap(({ server }) => server ?? []), statusesFrom, haveChanged };
}

function toProtocolServer(
  { name, transport }: McpServerRef,
  can: { http: boolean; sse: boolean },
): McpServer | undefined {
  if (transport.type === 'stdio') {
    return { name, command: transport.command, args: transport.args, env: toPairs(transport.env) };
  }
  const type = transport.type === 'sse' ? 'sse' : 'http';
  return can[type] ? { type, name, url: transport.url, headers: toPairs(transport.headers ?? {}) } : undefined;
}

function toPairs(values: Record<string, string>) {
  return Object.entries(values).map(([name, value]) => ({ name, value }));
}
