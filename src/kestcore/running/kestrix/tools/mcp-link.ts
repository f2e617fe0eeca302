import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { isRecord } from '../../../../common/values.ts';
import { connectMcpServer, describeMcpFailure } from '../../../data/mcp/service.ts';

// Shorter than the time that the backend gives a session to open.
const START_TIMEOUT_MS = 60_000;

export type McpLink = ReturnType<typeof createMcpLink>;

/** The way to one server, made anew when it is found broken. `onChange` hears why it is down, or nothing when it is up. */
export function createMcpLink(transport: McpTransport, workspace: string, onChange: (failure?: string) => void) {
  let client: Client | undefined;
  let tools: Tool[] = [];

  function onToolsChanged(changed: Tool[]): void {
    tools = changed;
  }

  async function connect(signal?: AbortSignal): Promise<Client> {
    await client?.close();
    client = undefined;
    const limit = AbortSignal.timeout(START_TIMEOUT_MS);
    try {
      const stopped = signal ? AbortSignal.any([limit, signal]) : limit;
      const connected = await connectMcpServer(transport, stopped, workspace, onToolsChanged);
      ({ client, tools } = connected);
      onChange();
      return connected.client;
    } catch (error) {
      signal?.throwIfAborted();
      const failure = describeMcpFailure(error, transport);
      onChange(failure);
      throw new Error(`The server cannot be reached: ${failure}`);
    }
  }

  /** A call is made a second time only when it surely did not reach a tool. */
  async function use<Result>(call: (client: Client) => Promise<Result>, signal: AbortSignal): Promise<Result> {
    try {
      if (client?.transport) return await call(client);
    } catch (error) {
      if (!wasTurnedAway(error)) throw error;
    }
    return call(await connect(signal));
  }

  /** The present tools, or the last known ones of a server that is down. */
  const getTools = () => tools;

  return { connect, use, getTools, close: () => client?.close() };
}

/** A server that has restarted no longer knows our session, and one that is down takes no connection. */
function wasTurnedAway(error: unknown): boolean {
  if (!isRecord(error)) return false;
  return error.code === 400 || error.code === 404 || (isRecord(error.cause) && error.cause.code === 'ECONNREFUSED');
}
