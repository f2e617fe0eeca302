import { hash } from 'node:crypto';
import { addAbortListener } from 'node:events';
import type { ImageContent, McpServer } from '@agentclientprotocol/sdk/unstable';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { isRecord } from '../../../../common/values.ts';
import type { McpStatus, ModelChoice } from '../../../base/acp/kestrix-contract.ts';
import { allowTime } from '../../../base/waiting.ts';
import { createMcpLink, type McpLink, type OfferedTool } from './mcp-link.ts';
import { createExcerpt, type Tool } from './tool.ts';

const CALL_TIMEOUT_MS = 10 * 60_000;
/**
 * What a new session waits for its servers, and each message for those that are still not up. Some never answer, such
 * as one that asks whether it may be installed; others are fetched first, which takes a while.
 */
const START_LIMIT_MS = 30_000;
const RETURN_LIMIT_MS = 1_000;

/** All makers but one refuse a request with more. */
const MAX_TOOLS = 128;
/** In a status, which people read. */
const MAX_NAMES = 20;
/** In the instructions for the model. */
const MAX_REASON_LENGTH = 300;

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
  let maxTools = Number.POSITIVE_INFINITY;
  const started = servers.flatMap((server) => {
    const { name } = server;
    const transport = transportOf(server);
    if (!transport) return [];
    statuses.set(name, { name, status: 'failed', reason: 'The server has not answered yet' });
    const key = JSON.stringify(server);
    let hasAnswered = false;
    const link = createMcpLink(transport, workspace, (failure) => {
      hasAnswered = true;
      if (!failure) silentServers.delete(key);
      statuses.set(name, { name, status: failure ? 'failed' : 'loaded', ...failure });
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

  /** Each server gets its share, so that one with very many tools does not cost another one all of its own. */
  function shareOut() {
    let room = maxTools;
    const shares = started
      .toSorted((one, other) => one.link.getTools().length - other.link.getTools().length)
      .map(({ name, link }, index) => {
        const count = Math.min(link.getTools().length, Math.floor(room / (started.length - index)));
        room -= count;
        return [name, count] as const;
      });
    return new Map(shares);
  }

  /** A server that is up may still have tools that the model does not get. */
  function listStatuses(): McpStatus[] {
    const shares = shareOut();
    return [...statuses.values()].map((status) => {
      const link = started.find(({ name }) => name === status.name)?.link;
      if (!link || status.status !== 'loaded') return status;
      const surplus = link.getTools().slice(shares.get(status.name));
      const reasons = [
        ...describeLeftOut('The model could not be told how to use', link.getUnusable()),
        ...describeLeftOut(
          `The model takes ${MAX_TOOLS} tools in all, so it does not get`,
          surplus.map(({ name }) => name),
        ),
      ];
      return reasons.length > 0 ? { ...status, reason: reasons.join('\n') } : status;
    });
  }

  return {
    /** `ownCount` tools that are not of these servers go to the model as well. */
    async prepareTurn(protocol: ModelChoice['protocol'], ownCount: number): Promise<void> {
      await awaitServers(RETURN_LIMIT_MS);
      const before = JSON.stringify(listStatuses());
      maxTools = protocol === 'anthropic' ? Number.POSITIVE_INFINITY : MAX_TOOLS - ownCount;
      if (JSON.stringify(listStatuses()) !== before) onStatusChange();
    },
    /** A server may change them at any time, such as after a call that signs in. */
    getTools() {
      const shares = shareOut();
      return started.flatMap(({ name, link }) =>
        link
          .getTools()
          .slice(0, shares.get(name))
          .map((tool) => toTool(link, name, tool)),
      );
    },
    listStatuses,
    async stop(): Promise<void> {
      stopper.abort();
      await Promise.all(started.map(({ link }) => link.close()));
    },
  };
}

/**
 * For the model, which could otherwise not say why it lacks what the user counts on. A server is tried anew for each
 * message, and its last words hold a time or a number: said anew, they would make the provider read the whole chat again.
 */
export function createMissingNote(): (statuses: readonly McpStatus[]) => string {
  let told = { names: '', note: '' };
  return (statuses) => {
    const missing = statuses.filter(({ status }) => status !== 'loaded');
    const names = JSON.stringify(missing.map(({ name }) => name));
    if (names !== told.names) told = { names, note: describeMissing(missing) };
    return told.note;
  };
}

function describeMissing(missing: readonly McpStatus[]): string {
  const lines = missing.map(
    ({ name, reason = '' }) => `- ${name}: ${JSON.stringify(reason.slice(0, MAX_REASON_LENGTH))}`,
  );
  if (lines.length === 0) return '';
  return `Tool servers of this conversation that are missing now, each with what is known of the reason:\n${lines.join('\n')}`;
}

function describeLeftOut(reason: string, names: readonly string[]): string[] {
  const rest = names.length - MAX_NAMES;
  const named = names.slice(0, MAX_NAMES).join(', ') + (rest > 0 ? ` and ${rest} more` : '');
  return names.length > 0 ? [`${reason}: ${named}`] : [];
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

function toTool(link: McpLink, server: string, { name, description = '', inputSchema, restore }: OfferedTool): Tool {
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
          // The library asks a server for signs of life only when somebody listens.
          const patience = { timeout: CALL_TIMEOUT_MS, resetTimeoutOnProgress: true, onprogress() {} };
          const limits = { signal: stopper.signal, ...patience };
          const result = await link.use(
            (client) => client.callTool({ name, arguments: restore(input) }, undefined, limits),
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
