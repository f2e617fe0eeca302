import type { McpServer, McpTransport } from '../../../../common/records/mcp.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { type McpServerDraft, toConfigurationText } from '../../../state/mcp/records.ts';
import { splitMcpCommandLine } from './command-line.ts';

type Fields = Record<string, unknown>;

interface ParsedMcpServer {
  name: string;
  description: string;
  transport: McpTransport;
  originalConfig: Fields;
}

/** `errorKey` names a text, and `server` the one that it is about. */
type Refusal = { errorKey: string; server?: string };

const FORMAT_ERROR: Refusal = { errorKey: 'settings.mcpJsonFormatError' };
const SERVER_FIELDS = ['command', 'args', 'env', 'url', 'headers', 'type', 'transport', 'description'];

/** The servers to save for a pasted text. While one is edited, the text must hold that one alone. */
export function readServerDrafts(text: string, edited?: McpServer): McpServerDraft[] | Refusal {
  const servers = parseMcpServersJson(parseJson(text));
  if ('errorKey' in servers) return servers;
  if (edited && (servers.length > 1 || servers[0]?.name.trim() !== edited.name)) {
    return { errorKey: 'settings.mcpEditNameLocked' };
  }
  return servers.map(({ name, description, transport, originalConfig }) => ({
    name,
    description,
    enabled: edited?.enabled ?? true,
    transport:
      transport.type === 'stdio'
        ? { ...transport, ...splitMcpCommandLine(transport.command, transport.args) }
        : transport,
    last_test_status: 'disconnected',
    tools: [],
    original_json: servers.length > 1 ? toConfigurationText(name, originalConfig) : text,
  }));
}

/** What the editor begins with. */
export function getEditableText({ name, description, transport, original_json }: McpServer): string {
  const fields = transport.type === 'stdio' ? { ...transport, type: undefined } : transport;
  return original_json || toConfigurationText(name, { description: description || undefined, ...fields });
}

function parseMcpServersJson(value: unknown): ParsedMcpServer[] | Refusal {
  const wrapped = findWrapped(value);
  const isWrapped = wrapped !== undefined;
  const entries = wrapped ?? value;
  if (!isWrapped && isRecord(entries) && SERVER_FIELDS.some((field) => Object.hasOwn(entries, field))) {
    return { errorKey: 'settings.mcpJsonBareServerError' };
  }

  const servers: ParsedMcpServer[] = [];
  for (const [name, config] of toNamedPairs(entries)) {
    if (!isFilled(name)) return FORMAT_ERROR;
    if (!isRecord(config)) return { ...FORMAT_ERROR, server: name };
    const transport = parseMcpServerConfig(config);
    if ('errorKey' in transport) return { ...transport, server: name };
    const description = (typeof config.description === 'string' && config.description) || 'Imported from JSON';
    servers.push({ name, description, transport, originalConfig: config });
  }
  return servers.length > 0 ? servers : FORMAT_ERROR;
}

/** Documentation puts the servers into "mcpServers" or "servers". The latter could also be the name of a server. */
function findWrapped(value: unknown): unknown {
  if (!isRecord(value)) return undefined;
  if (Object.hasOwn(value, 'mcpServers')) return value.mcpServers ?? null;
  const { servers } = value;
  return isRecord(servers) && Object.values(servers).every(isRecord) ? servers : undefined;
}

function toNamedPairs(entries: unknown): [name: unknown, config: unknown][] {
  if (!Array.isArray(entries)) return isRecord(entries) ? Object.entries(entries) : [];
  return entries.map((item: unknown) => {
    const { name, ...config }: Fields = isRecord(item) ? item : {};
    return [name, config];
  });
}

function parseMcpServerConfig(config: Fields): McpTransport | Refusal {
  const source = isRecord(config.transport) ? config.transport : config;
  const declaredType = config.type ?? source.type ?? config.transport;

  if (Object.hasOwn(source, 'command') || declaredType === 'stdio') {
    if (!isFilled(source.command)) return { errorKey: 'settings.mcpJsonStdioCommandRequiredError' };
    const { args: given = [] } = source;
    const args: unknown = isText(given) ? [given] : given;
    const env = toTextMap(source.env);
    if (!Array.isArray(args) || !args.every(isPlain) || !env) return FORMAT_ERROR;
    return { type: 'stdio', command: source.command, args: args.map(String), env };
  }

  const url = source.url ?? config.url;
  if (!isFilled(url)) return { errorKey: 'settings.mcpJsonUrlRequiredError' };
  const type = declaredType === 'sse' || url.includes('/sse') ? 'sse' : 'http';
  const given = source.headers ?? config.headers;
  const headers = toTextMap(given);
  return headers ? { type, url, headers: given ? headers : undefined } : FORMAT_ERROR;
}

/** Variables and headers may hold keys, so what is no map of texts is refused instead of being left out. */
function toTextMap(given: unknown): Record<string, string> | undefined {
  // Some programs write null where there are none.
  const value = given ?? {};
  if (!isRecord(value) || !Object.values(value).every(isPlain)) return undefined;
  return Object.fromEntries(Object.entries(value).map(([name, text]) => [name, String(text)]));
}

function isPlain(value: unknown): boolean {
  return ['string', 'number', 'boolean'].includes(typeof value);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isFilled(value: unknown): value is string {
  return isText(value) && value.trim() !== '';
}
