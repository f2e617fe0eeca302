import { hash } from 'node:crypto';
import { addAbortListener } from 'node:events';
import type { ImageContent, McpServer } from '@agentclientprotocol/sdk/unstable';
import type { Tool as McpTool } from '@modelcontextprotocol/sdk/types.js';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { isRecord } from '../../../../common/values.ts';
import type { McpStatus } from '../../../base/acp/kestrix-contract.ts';
import { allowTime } from '../../../base/waiting.ts';
import { createMcpLink, type McpLink } from './mcp-link.ts';
import { createExcerpt, type Tool } from './tool.ts';

const CALL_TIMEOUT_MS = 10 * 60_000;
/**
 * What a new session waits for its servers, and each message for those that are still not up. Some never answer, such
 * as one that asks whether it may be installed; others are fetched first, which takes a while.
 */
const START_LIMIT_MS = 30_000;
const RETURN_LIMIT_MS = 1_000;

/** Servers, as JSON, that a session has waited for in vain. Until one answers, the next sessions start without it. */
const silentServers = new Set<string>();

/** A server that fails costs the session only its tools, and only until it is up. */
export async function startMcpServers(
  servers: readonly McpServer[],
  workspace: string,
  onStatusChange: () => void,
  startLimitMs = START_LIMIT_MS,
) {
  const statuses = new Map<string, McpStatus>(servers.map(({ name }) => [name, { name, status: 'unsupported' }]));
  const stopper = new AbortController();
  const started = servers.flatMap((server) => {
    const { name } = server;
    const transport = transportOf(server);
    if (!transport) return [];
    statuses.set(name, { name, status: 'failed', reason: 'The server has not answered yet' });
    const key = JSON.stringify(server);
    let hasAnswered = false;
    const link = createMcpLink(transport, workspace, (reason) => {
      hasAnswered = true;
      if (reason === undefined) silentServers.delete(key);
      statuses.set(name, { name, status: reason === undefined ? 'loaded' : 'failed', reason });
      onStatusChange();
    });
    return { name, key, link, lookUp: createLookUp(link, stopper.signal), hasAnswered: () => hasAnswered };
  });

  function awaitServers(limitMs: number, unawaited?: ReadonlySet<string>): Promise<void> {
    const lookUps = started.map(({ key, lookUp }) => ({ key, found: lookUp() }));
    const awaited = lookUps.filter(({ key }) => !unawaited?.has(key));
    return allowTime(Promise.all(awaited.map(({ found }) => found)), limitMs);
  }
  await awaitServers(startLimitMs, silentServers);
  for (const { key, hasAnswered } of started) if (!hasAnswered()) silentServers.add(key);

  return {
    awaitReturn: () => awaitServers(RETURN_LIMIT_MS),
    /** A server may change them at any time, such as after a call that signs in. */
    getTools: () => started.flatMap(({ name, link }) => link.getTools().map((tool) => toTool(link, name, tool))),
    listStatuses: () => [...statuses.values()],
    async stop(): Promise<void> {
      stopper.abort();
      await Promise.all(started.map(({ link }) => link.close()));
    },
  };
}

/** Until the server has once been reached, each call tries it again. */
function createLookUp(link: McpLink, signal: AbortSignal): () => Promise<void> {
  let trying: Promise<void> | undefined;

  async function connect(): Promise<void> {
    try {
      await link.connect(signal);
    } catch {
      // The status tells of the failure.
      trying = undefined;
    }
  }

  return () => (trying ??= connect());
}

function transportOf(server: McpServer): McpTransport | undefined {
  const toRecord = (pairs: { name: string; value: string }[]) =>
    Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
  if ('command' in server) return { ...server, type: 'stdio', env: toRecord(server.env) };
  return 'url' in server ? { ...server, headers: toRecord(server.headers) } : undefined;
}

function toTool(link: McpLink, server: string, { name, description = '', inputSchema }: McpTool): Tool {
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
          const result = await link.use(
            (client) => client.callTool({ name, arguments: input }, undefined, limits),
            signal,
          );
          const items = Array.isArray(result.content) ? result.content.filter(isRecord) : [];
          const text = items.map(textOf).join('\n') || JSON.stringify(result.structuredContent) || '[No output]';
          const excerpt = createExcerpt();
          excerpt.add(text);
          if (result.isError) throw new Error(excerpt.read());
          return { text: excerpt.read(), pictures: items.flatMap((item) => pictureIn(item) ?? []) };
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

function textOf(item: Record<string, unknown>): unknown {
  if (pictureIn(item)) return '[A picture, which is shown to the user]';
  const { text, uri } = isRecord(item.resource) ? item.resource : item;
  return text ?? uri ?? `[Content of the type "${item.type}", which cannot be shown]`;
}

function pictureIn({ type, data, mimeType }: Record<string, unknown>): ImageContent | undefined {
  return type === 'image' && typeof data === 'string' && typeof mimeType === 'string' ? { data, mimeType } : undefined;
}
