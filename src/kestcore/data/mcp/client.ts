import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import type { McpTransport } from '../../../common/records/mcp.ts';
import { untilAborted } from '../../base/waiting.ts';

/** Starts or calls a server and lists its tools. Closing the client ends a server that was started. */
export async function connectMcpServer(address: McpTransport, signal: AbortSignal, cwd?: string) {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const client = new Client({ name: 'kestrix', version: '1' });
  const transport = await createTransport(address, cwd);
  try {
    return { client, tools: await untilAborted(listTools(client, transport), signal) };
  } catch (error) {
    await transport.close();
    throw error;
  }
}

async function createTransport(address: McpTransport, cwd: string | undefined): Promise<Transport> {
  if (address.type === 'stdio') {
    const { StdioTreeTransport } = await import('./stdio-transport.ts');
    const inherited = Object.entries(process.env).map(([name, value = '']) => [name, value]);
    const env = { ...Object.fromEntries(inherited), ...address.env };
    return new StdioTreeTransport({ command: address.command, args: address.args, env, cwd, stderr: 'ignore' });
  }
  const options = { requestInit: { headers: address.headers } };
  if (address.type === 'sse') {
    const { SSEClientTransport } = await import('@modelcontextprotocol/sdk/client/sse.js');
    return new SSEClientTransport(new URL(address.url), options);
  }
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
  return new StreamableHTTPClientTransport(new URL(address.url), options);
}

async function listTools(client: Client, transport: Transport): Promise<Tool[]> {
  await client.connect(transport).catch(failedAt('initialize'));
  if (!client.getServerCapabilities()?.tools) return [];
  const tools: Tool[] = [];
  let cursor: string | undefined;
  do {
    const page = await client.listTools({ cursor }).catch(failedAt('tools/list'));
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
