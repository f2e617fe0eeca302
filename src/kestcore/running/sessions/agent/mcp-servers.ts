import { isDeepStrictEqual } from 'node:util';
import type { McpServer } from '@agentclientprotocol/sdk/unstable';
import {
  BRIDGE_VARIABLES,
  BRIDGE_WORKSPACE_VARIABLE,
  BUILTIN_BROWSER_MCP_NAME,
} from '../../../../common/browser-control.ts';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../../common/builtin-mcp.ts';
import type { McpServerRef, McpServerStatus } from '../../../../common/records/mcp.ts';
import { readMcpStatuses } from '../../../base/acp/kestrix-contract.ts';
import { type AgentConnection, capabilitiesOf } from '../../../base/acp/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { type ServerFailure, toToolName } from '../dialects/own-words.ts';
import { throughRelay } from './own-tools.ts';

/** The conversation's MCP servers, as far as this agent can use them. Looked up anew, since addresses change. */
export async function chooseMcpServers(
  { agents, doors, mcp }: Pick<SessionContext, 'agents' | 'doors' | 'mcp'>,
  { conversation, launch }: LaunchableConversation,
  connection: AgentConnection,
) {
  const can = { ...capabilitiesOf(connection).mcp, stdio: !agents.traitsOf(launch.agentId).refusesStdioServers };
  const { servers, ownTools } = doors.gather(conversation);
  const ownServers = [...servers, ...ownTools.map(({ server }) => (can.http ? server : throughRelay(server)))];
  const refs = [...launch.sessionMcpServers, ...ownServers];
  const choice = { ids: launch.mcpServerIds, names: conversation.extra.mcp_servers, refs };
  const lookUp = () => Promise.all(mcp.forSession(choice).map(mcp.authorize));
  const chosen = await lookUp();
  const offers = chosen.map((ref) => ({ ref, server: toProtocolServer(ref, can, conversation.extra.workspace) }));

  /** Whoever misses a server's tools has it checked. Not compared with our own time, as a clock may be set back. */
  const listChecks = () => chosen.map(({ id }) => mcp.foundUpAtMs(id));
  const checks = listChecks();
  const failures = new Map<string, Omit<ServerFailure, 'name'>>();

  /** A server was edited, deleted or checked since, or has a new token. Agents take servers when a session opens. */
  const haveChanged = async () =>
    !isDeepStrictEqual(listChecks(), checks) || (chosen.length > 0 && !isDeepStrictEqual(await lookUp(), chosen));

  /**
   * Only kestrix tells how its servers started. For other agents "loaded" means that they took the server, and that we
   * know of no failure or missing sign-in.
   */
  function statusesFrom(answerMeta: unknown): McpServerStatus[] {
    const reported = readMcpStatuses(answerMeta);
    // The application's own tools are none of the servers that the user has chosen.
    const listed = offers.filter(({ ref }) => !ownServers.some(({ id }) => id === ref.id));
    return listed.map(({ ref, server }) => ({
      id: ref.id,
      name: ref.name,
      ...(reported?.find((status) => status.name === ref.name) ?? statusOf(ref, server)),
    }));
  }

  /** For an agent that tells of it after its session has opened. */
  function noteFailure({ name, ...failure }: ServerFailure): void {
    failures.set(toToolName(name), failure);
  }

  function statusOf({ id, name }: McpServerRef, server: McpServer | undefined): Omit<McpServerStatus, 'id' | 'name'> {
    if (!server) return { status: 'unsupported' };
    if (mcp.lacksSignIn(id)) return { status: 'failed', needs_auth: true };
    const failure = failures.get(toToolName(name));
    // Claude remembers for a while who wanted a sign-in, and one that it has been given since must not be given up.
    if (!failure || (failure.needs_auth && isAuthorized(server))) return { status: 'loaded' };
    return { status: 'failed', ...failure };
  }

  /**
   * The names of those that only the user can sign in to. The check renews the other sign-ins, with which the next
   * message begins, and lets the settings offer a login for these.
   */
  async function findSignedOut(statuses: readonly McpServerStatus[], signal: AbortSignal): Promise<string[]> {
    const checks = chosen.map(async (ref) => {
      const status = statuses.find(({ id, needs_auth }) => id === ref.id && needs_auth);
      // With a reason the server itself has refused it. Without one it is only our guess.
      const result = status && (await mcp.test(ref, signal, status.reason !== undefined));
      return result?.needs_auth ? ref.name : [];
    });
    return (await Promise.all(checks)).flat();
  }

  return {
    servers: offers.flatMap(({ server }) => server ?? []),
    statusesFrom,
    noteFailure,
    findSignedOut,
    haveChanged,
  };
}

export function toProtocolServer(
  { name, transport }: McpServerRef,
  can: { http: boolean; sse: boolean; stdio: boolean },
  workspace = '',
): McpServer | undefined {
  if (transport.type === 'stdio') {
    const env = toPairs({
      ...transport.env,
      ...(name === BUILTIN_BROWSER_MCP_NAME && readBridgeVariables(workspace)),
      ...(name === BUILTIN_IMAGE_GEN_NAME && readNetworkVariables()),
    });
    return can.stdio ? { name, command: transport.command, args: transport.args, env } : undefined;
  }
  const type = transport.type === 'sse' ? 'sse' : 'http';
  return can[type] ? { type, name, url: transport.url, headers: toPairs(transport.headers ?? {}) } : undefined;
}

function isAuthorized(server: McpServer): boolean {
  return 'headers' in server && server.headers.some(({ name }) => name.toLowerCase() === 'authorization');
}

function readBridgeVariables(workspace: string): Record<string, string> {
  return { ...inherit(Object.values(BRIDGE_VARIABLES)), [BRIDGE_WORKSPACE_VARIABLE]: workspace };
}

/** The proxy, and whose certificates to trust. */
function readNetworkVariables(): Record<string, string> {
  const isOfNetwork = (name: string) => /^(\w+_proxy|NODE_USE_SYSTEM_CA|NODE_EXTRA_CA_CERTS)$/i.test(name);
  return inherit(Object.keys(process.env).filter(isOfNetwork));
}

/** Some agents pass none of their own environment on to a server. */
function inherit(names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.map((name) => [name, process.env[name] ?? '']));
}

function toPairs(values: Record<string, string>) {
  return Object.entries(values).map(([name, value]) => ({ name, value }));
}
