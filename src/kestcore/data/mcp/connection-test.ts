/*
 * Connects to a server once, closes it again and reports either its tools or a failure with a
 * code. Errors of the connection become results: testConnection recognises its own timeout by the
 * signal and gives everything else to explain, which checks for sign-in and HTTP status first,
 * then protocol codes, and last the signs of a program that did not start.
 */
import { parse } from 'node:path';
import type { McpConnectionTest, McpTransport } from '../../../common/records/mcp.ts';
import { hasErrorCode, isRecord } from '../../../common/values.ts';
import { connectMcpServer, httpStatusOf, isSignInRefused } from './client.ts';
import { describeMcpFailure } from './secret-fields.ts';

const TIMEOUT_SECONDS = 30;
/** The library's own code for a server that went away; no server sends it. */
const CONNECTION_CLOSED = -32_000;

/** What the user has to install when a command is missing. */
const RUNTIMES: Record<string, RegExp> = {
  node: /^(node|npx|npm)$/,
  bun: /^bunx?$/,
  uv: /^uvx?$/,
  python: /^python[\d.]*$/,
  deno: /^deno$/,
};

export async function testConnection(
  transport: McpTransport,
  callerGone: AbortSignal,
  timeout_seconds = TIMEOUT_SECONDS,
): Promise<McpConnectionTest> {
  const timeout = AbortSignal.timeout(timeout_seconds * 1_000);
  try {
    const { client, tools } = await connectMcpServer(transport, AbortSignal.any([timeout, callerGone]));
    await client.close();
    return {
      success: true,
      tools: tools.map(({ name, description = '', inputSchema, _meta }) => ({
        name,
        description,
        input_schema: inputSchema,
        _meta,
      })),
    };
  } catch (error) {
    // The timeout's own signal decides, whatever error the connection ended with.
    const cause = timeout.aborted ? { code: 'MCP_TIMEOUT', details: { timeout_seconds } } : explain(error, transport);
    return { success: false, error: describeMcpFailure(error, transport), ...cause };
  }
}

function explain(error: unknown, transport: McpTransport): Partial<McpConnectionTest> {
  if (isSignInRefused(error)) return { needs_auth: true };
  const status = httpStatusOf(error);
  if (status) return { code: 'MCP_HTTP_ERROR', details: { status } };
  const { code, method, syscall } = isRecord(error) ? error : {};
  const number = typeof code === 'number' ? code : 0;
  // Codes that a server sends by JSON-RPC lie below -1, such as -32603. The closed connection,
  // -32000, is left for the checks further down.
  if (number < -1 && number !== CONNECTION_CLOSED) return { code: 'MCP_RPC_ERROR', details: { method } };
  if (transport.type !== 'stdio') {
    // fetch throws a TypeError when it reaches nobody; the older web transport's error carries an
    // event instead.
    const isUnreachable = error instanceof TypeError || (number === 0 && isRecord(error) && 'event' in error);
    return { code: isUnreachable ? 'MCP_CONNECTION_FAILED' : 'MCP_PROTOCOL_ERROR' };
  }

  const { command } = transport;
  if (hasErrorCode(error, 'EACCES')) return { code: 'MCP_COMMAND_PERMISSION_DENIED', details: { command } };
  if (hasErrorCode(error, 'ENOENT')) {
    // Folder and extension are dropped first: /no/such/uvx gives uvx, which leads to uv. An
    // unlisted command leaves runtime undefined.
    const [runtime] = Object.entries(RUNTIMES).find(([, names]) => names.test(parse(command).name)) ?? [];
    return { code: 'MCP_COMMAND_NOT_FOUND', details: { command, runtime } };
  }
  // A syscall is named when the system itself refused to start the process.
  const hasStarted = syscall === undefined && number !== CONNECTION_CLOSED;
  return hasStarted ? { code: 'MCP_PROTOCOL_ERROR' } : { code: 'MCP_COMMAND_START_FAILED', details: { command } };
}
