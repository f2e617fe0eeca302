import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { errorMessage, fieldsOf } from '../../../../common/values.ts';
import {
  connectMcpServer,
  describeMcpFailure,
  httpStatusOf,
  isSignInRefused,
  type McpTool,
} from '../../../data/mcp/service.ts';

// Shorter than the time that the backend gives a session to open.
const START_TIMEOUT_MS = 60_000;
const SIGN_IN_ADVICE =
  'This server wants a new sign-in. Unless it works again with the next message, the user has to renew it: "Login" beside the server in Settings > Tools.';

export type McpLink = ReturnType<typeof createMcpLink>;

/** A tool as models get it. */
export interface OfferedTool extends Pick<McpTool, 'name' | 'description' | 'inputSchema'> {
  /** Turns the model's input into what the server expects. */
  restore(input: Record<string, unknown>): Record<string, unknown>;
}

export interface LinkFailure {
  reason: string;
  /** The server wants a sign-in that it has not got, or takes the present one no longer. */
  needs_auth?: true;
}

/** The way to one server, made anew when it is found broken. `onChange` hears why it is down, or nothing when it is up. */
export function createMcpLink(transport: McpTransport, workspace: string, onChange: (failure?: LinkFailure) => void) {
  let client: Client | undefined;
  let tools: OfferedTool[] = [];
  let unusable: string[] = [];

  async function take(listed: readonly McpTool[]): Promise<void> {
    const { toAcceptedSchema } = await import('./mcp-schema.ts');
    const refused: string[] = [];
    tools = listed.flatMap(({ name, description, inputSchema }) => {
      try {
        return [{ name, description, ...toAcceptedSchema(inputSchema) }];
      } catch {
        refused.push(name);
        return [];
      }
    });
    unusable = refused;
    onChange();
  }

  async function connect(signal?: AbortSignal): Promise<Client> {
    await client?.close();
    client = undefined;
    const limit = AbortSignal.timeout(START_TIMEOUT_MS);
    try {
      const stopped = signal ? AbortSignal.any([limit, signal]) : limit;
      const connected = await connectMcpServer(transport, stopped, workspace, take);
      client = connected.client;
      await take(connected.tools);
      return connected.client;
    } catch (error) {
      signal?.throwIfAborted();
      throw tell(error);
    }
  }

  /** A call is made a second time only when it surely did not reach a tool. */
  async function use<Result>(call: (client: Client) => Promise<Result>, signal: AbortSignal): Promise<Result> {
    // Who has given no session can't have lost it. The older transport has its own in the address.
    const isSessionless = transport.type !== 'sse' && client?.transport?.sessionId === undefined;
    try {
      if (client?.transport) return await call(client);
    } catch (error) {
      if (isSignInRefused(error)) throw tell(error);
      if (!wasTurnedAway(error)) throw new Error(describe(error));
      if (namesCall(error) || (isSessionless && httpStatusOf(error))) {
        // It may have forgotten our session all the same, so the next call opens a new one.
        await client?.close();
        throw new Error(describe(error));
      }
    }
    return call(await connect(signal));
  }

  /** The library does not say with which status a server refused, and many refuse without a word. */
  function describe(error: unknown): string {
    const status = httpStatusOf(error);
    return describeMcpFailure(error, transport).trim() + (status ? ` (HTTP ${status})` : '');
  }

  function tell(error: unknown): Error {
    const failure: LinkFailure = isSignInRefused(error)
      ? { reason: SIGN_IN_ADVICE, needs_auth: true }
      : { reason: describe(error) };
    onChange(failure);
    return new Error(failure.needs_auth ? failure.reason : `The server cannot be reached: ${failure.reason}`);
  }

  return {
    connect,
    use,
    /** The present tools, or the last known ones of a server that is down. */
    getTools: () => tools,
    /** The names of those that no model could be told of. */
    getUnusable: () => unusable,
    close: () => client?.close(),
  };
}

/** A server that has restarted no longer knows our session, and one that is down takes no connection. */
function wasTurnedAway(error: unknown): boolean {
  const status = httpStatusOf(error);
  return status === 400 || status === 404 || fieldsOf(fieldsOf(error).cause).code === 'ECONNREFUSED';
}

/** Who gives a refusal the number of our request has taken that, and may have run the tool. */
function namesCall(error: unknown): boolean {
  return /"id":\s*\d/.test(errorMessage(error));
}
