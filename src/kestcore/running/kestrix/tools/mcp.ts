import { hash } from 'node:crypto';
import { addAbortListener } from 'node:events';
import type { McpServer } from '@agentclientprotocol/sdk/unstable';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Tool as McpTool } from '@modelcontextprotocol/sdk/types.js';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { isRecord } from '../../../../common/values.ts';
import type { McpStatus } from '../../../base/acp/kestrix-contract.ts';
import { connectMcpServer, describeMcpFailure } from '../../../data/mcp/service.ts';
import { createExcerpt, type Tool } from './tool.ts';

// Shorter than the time that the backend gives a session to open.
const START_TIMEOUT_MS = 60_000;
const CALL_TIMEOUT_MS = 10 * 60_000;

interface StartedServer {
  status: McpStatus;
  tools: Tool[];
  client?: Client;
}

/** A server that fails costs the session only its tools. */
export async function startMcpServers(servers: readonly McpServer[], workspace: string) {
  const started = await Promise.all(servers.map((server) => startServer(server, workspace)));
  return {
    statuses: started.map(({ status }) => status),
    tools: started.flatMap(({ tools }) => tools),
    stop: () => Promise.all(started.map(({ client }) => client?.close())),
  };
}

async function startServer(server: McpServer, workspace: string): Promise<StartedServer> {
  const { name } = server;
  const transport = transportOf(server);
  if (!transport) return { status: { name, status: 'unsupported' }, tools: [] };
  try {
    const { client, tools } = await connectMcpServer(transport, AbortSignal.timeout(START_TIMEOUT_MS), workspace);
    return { status: { name, status: 'loaded' }, tools: tools.map((tool) => toTool(client, name, tool)), client };
  } catch (error) {
    return { status: { name, status: 'failed', reason: describeMcpFailure(error, transport) }, tools: [] };
  }
}

function transportOf(server: McpServer): McpTransport | undefined {
  const toRecord = (pairs: { name: string; value: string }[]) =>
    Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
  if ('command' in server) return { ...server, type: 'stdio', env: toRecord(server.env) };
  return 'url' in server ? { ...server, headers: toRecord(server.headers) } : undefined;
}

function toTool(client: Client, server: string, { name, description = '', inputSchema }: McpTool): Tool {
  const mcp = { server, tool: name };
  return {
    name: nameForModel(server, name),
    description,
    inputSchema,
    kind: 'other',
    mcp,
    async prepare(input, { signal }) {
      if (!isRecord(input)) throw new Error(`The input of ${name} must be a JSON object`);
      return {
        title: `${name} (${server})`,
        reach: { type: 'mcp', ...mcp },
        async run() {
          const stopper = new AbortController();
          // The library never removes its listener, and would report finished calls as cancelled at a later stop.
          using _stopping = addAbortListener(signal, () => stopper.abort());
          const limits = { signal: stopper.signal, timeout: CALL_TIMEOUT_MS };
          const result = await client.callTool({ name, arguments: input }, undefined, limits);
          const text = textOf(result.content) || JSON.stringify(result.structuredContent) || '[No output]';
          const excerpt = createExcerpt();
          excerpt.add(text);
          if (result.isError) throw new Error(excerpt.read());
          return excerpt.read();
        },
      };
    },
  };
}

/** Providers take up to 64 plain characters. Where the name has to be changed for that, a digest keeps it unique. */
function nameForModel(server: string, tool: string): string {
  const name = `mcp__${server}__${tool}`;
  if (/^[\w-]{1,64}$/.test(name)) return name;
  return `${name.replace(/[^\w-]/g, '_').slice(0, 55)}_${hash('sha256', name).slice(0, 8)}`;
}

function textOf(content: unknown): string {
  const items = Array.isArray(content) ? content.filter(isRecord) : [];
  return items
    .map((item) => {
      const { text, uri } = isRecord(item.resource) ? item.resource : item;
      return text ?? uri ?? `[Content of the type "${item.type}", which cannot be shown]`;
    })
    .join('\n');
}
