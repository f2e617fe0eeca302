/*
 * Reads the MCP servers that Claude and Codex have in their own settings and turns each into an
 * entry with either a usable transport or a reason why it cannot be imported. listAgentConfigs and
 * withDetectedSecrets both start from readAgentConfigs, which reads the files anew on each call
 * and holds the real secrets. The first masks them on the way out, the second finds the same entry
 * again and puts them back. Nothing is kept between the two, so an entry whose masked form has
 * changed meanwhile gives no match.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { parse as parseToml } from 'smol-toml';
import {
  type AgentMcpConfig,
  type AgentMcpServerEntry,
  type McpTransport,
  toMcpNameKey,
} from '../../../common/records/mcp.ts';
import { fieldsOf, hasErrorCode } from '../../../common/values.ts';
import { isMasked } from '../../base/secrets/service.ts';
import { fillPlaceholders, findPlaceholder } from './placeholders.ts';
import { type McpServerDraft, transportSchema } from './schemas.ts';
import { maskTransport, secretsOf, unmaskConfiguration } from './secret-fields.ts';

type Fields = Record<string, unknown>;

/** The MCP servers that the user has set up in the command-line tools of agents. Their secrets are masked. */
export async function listAgentConfigs(): Promise<AgentMcpConfig[]> {
  const mask = (entry: AgentMcpServerEntry) => ({ ...entry, transport: maskTransport(entry.transport) });
  return (await readAgentConfigs()).map(({ source, servers }) => ({ source, servers: servers.map(mask) }));
}

/** Gives servers that come from such a list the secrets behind their masks, from the tools' own files. */
export async function withDetectedSecrets(drafts: readonly McpServerDraft[]): Promise<McpServerDraft[]> {
  const hasMask = ({ transport }: McpServerDraft) => Object.values(secretsOf(transport)).some(isMasked);
  // Without a mask there is nothing to look up, so the files stay unread.
  if (!drafts.some(hasMask)) return [...drafts];
  const entries = (await readAgentConfigs()).flatMap(({ servers }) => servers);
  return drafts.map((draft) => {
    const { name, transport, original_json = '{}' } = draft;
    // A draft does not say which tool it came from, so its entry is known by the exact name and
    // the whole masked transport. If docs comes back with another url, nothing matches and the
    // draft keeps its masks.
    const isSource = (entry: AgentMcpServerEntry) =>
      entry.name === name && isDeepStrictEqual(maskTransport(entry.transport), transport);
    const source = hasMask(draft) && entries.find(isSource)?.transport;
    return source
      ? { ...draft, transport: source, original_json: unmaskConfiguration(original_json, secretsOf(source)) }
      : draft;
  });
}

async function readAgentConfigs(): Promise<AgentMcpConfig[]> {
  return [
    { source: 'claude', servers: await readClaudeServers() },
    { source: 'codex', servers: await readCodexServers() },
  ];
}

async function readClaudeServers(): Promise<AgentMcpServerEntry[]> {
  const folder = process.env.CLAUDE_CONFIG_DIR;
  const settings = await readFields(join(folder || homedir(), '.claude.json'), parseWithVariables);
  // Servers that are kept for one project each are what Claude's own command adds by default.
  const ofProjects = Object.values(fieldsOf(settings.projects)).map((project) => fieldsOf(project).mcpServers);
  // General servers stand before those of projects, and each group keeps that order. Taking the
  // first thus lets a general server win over a project's, and an earlier project over a later
  // one: with local in both /a and /b, the one from /a is listed.
  const named = Map.groupBy([settings.mcpServers, ...ofProjects].flatMap(entriesOf), ([name]) => toMcpNameKey(name));
  const own = [...named.values()].flatMap(([first]) => (first ? toEntry(...first) : []));

  // By default .claude.json lies in the home folder itself but the plugins lie under .claude; with
  // CLAUDE_CONFIG_DIR both are in that folder. An empty variable counts as unset.
  const registry = await readFields(join(folder || join(homedir(), '.claude'), 'plugins', 'installed_plugins.json'));
  const ofPlugins = Object.values(fieldsOf(registry.plugins)).map(async (installs) => {
    // The record may be a list of installations or a single one; only the first is read.
    const { installPath } = fieldsOf([installs].flat()[0]);
    const file = typeof installPath === 'string' ? await readFields(join(installPath, '.mcp.json')) : {};
    // The servers may stand under mcpServers or directly at the top of the file. Placeholders are
    // not filled here, which does not matter, as an entry with an obstacle does not show its
    // transport.
    return entriesOf(file.mcpServers ?? file).map(([name, fields]) => toEntry(name, fields, 'Plugin-managed MCP'));
  });
  return [...own, ...(await Promise.all(ofPlugins)).flat()];
}

export function readCodexSettings({ CODEX_HOME: folder } = process.env): Promise<Fields> {
  return readFields(join(folder || join(homedir(), '.codex'), 'config.toml'), parseToml);
}

async function readCodexServers(): Promise<AgentMcpServerEntry[]> {
  const settings = await readCodexSettings();
  return entriesOf(settings.mcp_servers).map(([name, fields]) => {
    // A copy, so that the headers added below do not change the parsed settings.
    const headers = { ...fieldsOf(fields.http_headers) };
    for (const [header, variable] of Object.entries(fieldsOf(fields.env_http_headers))) {
      // An unset or empty variable adds nothing, and a fixed header of the same name then stays.
      if (process.env[String(variable)]) headers[header] = process.env[String(variable)];
    }
    const { bearer_token_env_var: variable } = fields;
    const token = typeof variable === 'string' ? process.env[variable] : undefined;
    if (token) headers.Authorization = `Bearer ${token}`;
    return toEntry(name, { ...fields, headers }, variable && !token ? 'Needs authentication' : undefined);
  });
}

function toEntry(name: string, fields: Fields, obstacle?: string): AgentMcpServerEntry {
  // The guess comes first so that a type in the file overrides it: a lone url gives http, while ws
  // stays and fails the schema.
  const parsed = transportSchema.safeParse({ type: 'command' in fields ? 'stdio' : 'http', ...fields });
  const enabled = fields.enabled !== false && fields.disabled !== true;
  // Disabled outranks an obstacle passed in, and that outranks what the transport itself shows.
  const reason = enabled ? (obstacle ?? findObstacle(parsed.data)) : 'Disabled';
  return {
    name,
    description: typeof fields.description === 'string' ? fields.description : undefined,
    enabled,
    // What will not be imported need not show its secrets.
    transport: parsed.success && !reason ? parsed.data : { type: 'http', url: '' },
    importable: reason === undefined,
    import_skip_reason: reason,
  };
}

/** As Claude itself reads them. */
function parseWithVariables(text: string): unknown {
  // Filled after parsing, value by value, so a quote or backslash in a variable cannot break the
  // JSON. Keys are left alone.
  return JSON.parse(text, (_key, value: unknown) => (typeof value === 'string' ? fillPlaceholders(value) : value));
}

function findObstacle(transport: McpTransport | undefined): string | undefined {
  if (!transport) return 'Unsupported configuration';
  // In Claude's settings a placeholder that is left had no variable to fill it; those of Codex are
  // not filled at all.
  return findPlaceholder(transport) && 'Needs authentication';
}

/** Empty for a tool that is not installed, and for a broken file, which must not hide the other tool's servers. */
async function readFields(path: string, parse: (text: string) => unknown = JSON.parse): Promise<Fields> {
  try {
    return fieldsOf(parse(await readFile(path, 'utf8')));
  } catch (error) {
    // The parsers quote the text around a fault, which may be a key.
    if (!hasErrorCode(error, 'ENOENT')) console.warn(`[mcp] ${path} cannot be read`);
    return {};
  }
}

function entriesOf(servers: unknown): [string, Fields][] {
  return Object.entries(fieldsOf(servers)).map(([name, fields]) => [name, fieldsOf(fields)]);
}
