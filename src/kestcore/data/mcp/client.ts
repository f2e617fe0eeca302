import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { z } from 'zod';
import { AnswerTooLargeError, limitAnswers } from '../../../common/limited-fetch.ts';
import type { McpTransport } from '../../../common/records/mcp.ts';
import { errorMessage, fieldsOf } from '../../../common/values.ts';
import { withoutSecrets } from '../../base/secrets/service.ts';
import { untilAborted } from '../../base/waiting.ts';
import { endBrokenAnswers } from './broken-answers.ts';
import { secretsOf } from './secret-fields.ts';

const ERROR_TAIL_LENGTH = 2_000;
/** Some servers tell of each tool that they add. */
const CHANGE_PAUSE_MS = 50;
/** No model could read this much. */
const MAX_TOOLS_LENGTH = 4 * 1024 * 1024;
const MAX_PAGES = 100;

const toolSchema = z.object({
  name: z.string(),
  description: z.string().optional().catch(undefined),
  inputSchema: z.record(z.string(), z.unknown()).catch({}),
  _meta: z.record(z.string(), z.unknown()).optional().catch(undefined),
});
/** Looser than the library's own, by which one tool that is described wrongly costs all tools of its server. */
const pageSchema = z.object({ tools: z.array(toolSchema), nextCursor: z.string().nullish() });

/** A tool as its server describes it. */
export type McpTool = z.infer<typeof toolSchema>;

/** Starts or calls a server and lists its tools. Closing the client ends a server that was started. */
export async function connectMcpServer(
  address: McpTransport,
  signal: AbortSignal,
  cwd?: string,
  onToolsChanged: (tools: McpTool[]) => void = () => {},
) {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  // What cannot be listed anew stays as it was.
  const onChanged = () => void listTools(client).then(onToolsChanged, () => {});
  const listChanged = { tools: { autoRefresh: false, debounceMs: CHANGE_PAUSE_MS, onChanged } };
  const client = new Client({ name: 'kestrix', version: '1' }, { listChanged });
  let errorTail = '';
  const transport = await createTransport(address, cwd, (text) => {
    // Before the cut, which could leave half of a secret.
    errorTail = withoutSecrets(errorTail + text, Object.values(secretsOf(address))).slice(-ERROR_TAIL_LENGTH);
  });
  // The library would leave whoever waits for an answer waiting. Once the client is closed, the next call opens a new one.
  client.onerror = (error) => {
    const { message } = error;
    const isTooLarge = message.includes(AnswerTooLargeError.name);
    if (isTooLarge) errorTail = message;
    // With the older web transport a new stream is a new session, which knows nothing of what was asked before.
    const hasLostSession = 'event' in error;
    if (isTooLarge || hasLostSession) void client.close();
    // The library gives up a stream. It may be only the one for news, while the server goes on with what it was asked.
    else if (message.startsWith('Maximum reconnection attempts')) void client.ping().catch(() => client.close());
  };
  try {
    const connected = client.connect(transport).catch(failedAt('initialize'));
    return {
      client,
      tools: await untilAborted(
        connected.then(() => listTools(client)),
        signal,
      ),
    };
  } catch (error) {
    await transport.close();
    // "Connection closed" is all that the library knows of a server that gave up.
    if (error instanceof Error && !signal.aborted && errorTail.trim()) error.message += `\n${errorTail.trim()}`;
    throw error;
  }
}

async function createTransport(
  address: McpTransport,
  cwd: string | undefined,
  onErrorOutput: (text: string) => void,
): Promise<Transport> {
  if (address.type === 'stdio') {
    const { StdioTreeTransport } = await import('./stdio-transport.ts');
    const inherited = Object.entries(process.env).map(([name, value = '']) => [name, value]);
    const env = { ...Object.fromEntries(inherited), ...address.env };
    const transport = new StdioTreeTransport({
      command: address.command,
      args: address.args,
      env,
      cwd,
      stderr: 'pipe',
    });
    transport.stderr?.on('data', (bytes: Buffer) => onErrorOutput(String(bytes)));
    return transport;
  }
  const options = { requestInit: { headers: address.headers }, fetch: limitAnswers(undefined, endBrokenAnswers) };
  if (address.type === 'sse') {
    const { SSEClientTransport } = await import('@modelcontextprotocol/sdk/client/sse.js');
    return new SSEClientTransport(new URL(address.url), options);
  }
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
  return new StreamableHTTPClientTransport(new URL(address.url), options);
}

async function listTools(client: Client): Promise<McpTool[]> {
  if (!client.getServerCapabilities()?.tools) return [];
  const tools: McpTool[] = [];
  let length = 0;
  let cursor: string | null | undefined;
  for (let count = 0; count < MAX_PAGES; count += 1) {
    const params = cursor ? { cursor } : {};
    const page = await client.request({ method: 'tools/list', params }, pageSchema).catch(failedAt('tools/list'));
    length += JSON.stringify(page).length;
    if (length > MAX_TOOLS_LENGTH) break;
    tools.push(...page.tools);
    cursor = page.nextCursor;
    if (!cursor) return tools;
  }
  throw new Error('The server lists tools without end');
}

/** With which status an HTTP request was refused. A server's own errors have their code, any number, in the same field. */
export function httpStatusOf(error: unknown): number | undefined {
  const { code, name } = fieldsOf(error);
  return typeof code === 'number' && code >= 300 && name !== 'McpError' ? code : undefined;
}

/** Whether the server refused a request for want of a sign-in, or of one that is still good. */
export function isSignInRefused(error: unknown): boolean {
  // The older of the two web transports tells the status only in words.
  return httpStatusOf(error) === 401 || errorMessage(error).startsWith('Error POSTing to endpoint (HTTP 401)');
}

/** The library's errors do not say which request they answer. */
function failedAt(method: string): (error: unknown) => never {
  return (error) => {
    throw error instanceof Error ? Object.assign(error, { method }) : error;
  };
}
