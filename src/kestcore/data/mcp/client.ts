import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { limitAnswers } from '../../../common/limited-fetch.ts';
import type { McpTransport } from '../../../common/records/mcp.ts';
import { withoutSecrets } from '../../base/secrets/service.ts';
import { untilAborted } from '../../base/waiting.ts';
import { secretsOf } from './secret-fields.ts';

const ERROR_TAIL_LENGTH = 2_000;
/** Some servers tell of each tool that they add. */
const CHANGE_PAUSE_MS = 50;
const MAX_TOOLS_LENGTH = 16 * 1024 * 1024;

/** Starts or calls a server and lists its tools. Closing the client ends a server that was started. */
export async function connectMcpServer(
  address: McpTransport,
  signal: AbortSignal,
  cwd?: string,
  onToolsChanged: (tools: Tool[]) => void = () => {},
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
  const options = { requestInit: { headers: address.headers }, fetch: limitAnswers() };
  if (address.type === 'sse') {
    const { SSEClientTransport } = await import('@modelcontextprotocol/sdk/client/sse.js');
    return new SSEClientTransport(new URL(address.url), options);
  }
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
  return new StreamableHTTPClientTransport(new URL(address.url), options);
}

async function listTools(client: Client): Promise<Tool[]> {
  if (!client.getServerCapabilities()?.tools) return [];
  const tools: Tool[] = [];
  let length = 0;
  let cursor: string | undefined;
  do {
    const page = await client.listTools({ cursor }).catch(failedAt('tools/list'));
    length += JSON.stringify(page).length;
    if (length > MAX_TOOLS_LENGTH) throw new Error('The server lists tools without end');
    tools.push(...page.tools);
    cursor = page.nextCursor;
  } while (cursor);
  return tools;
}

/** The library's errors do not say which request they answer. */
function failedAt(method: string): (error: unknown) => never {
  return (error) => {
    throw error instanceof Error ? Object.assign(error, { method }) : error;
  };
}
