import { isRecord, parseJson } from '../../../common/values.ts';
import { firstText } from '../../base/values/fields.ts';

export interface SlashCommandItem {
  /** Without the slash. */
  name: string;
  description: string;
  /** Built-in commands are run by the window; the others are text for the agent. */
  kind: 'builtin' | 'template';
  source: 'builtin' | 'agent' | 'skill';
  hint?: string;
  /** "insert" for a built-in command that needs more text after it. */
  selectionBehavior?: 'insert' | 'execute';
}

export function makeBuiltinCommand(name: string, description: string): SlashCommandItem {
  return { name, description, kind: 'builtin', source: 'builtin' };
}

/** Takes what an agent reported as it comes; entries without a name or a description are dropped. */
export function mapAcpSlashCommands(entries: readonly unknown[]): SlashCommandItem[] {
  return entries.filter(isRecord).flatMap((entry): SlashCommandItem[] => {
    const name = firstText(entry.name, entry.command)?.trim().replace(/^\//, '');
    if (!name || typeof entry.description !== 'string') return [];
    const hint = firstText(entry.hint, isRecord(entry.input) && entry.input.hint);
    return [{ name, description: entry.description, kind: 'template', source: 'agent', ...(hint && { hint }) }];
  });
}

export function buildSkillSlashCommands(
  names: readonly string[],
  descriptionByName: ReadonlyMap<string, string>,
  fallbackDescription: string,
): SlashCommandItem[] {
  return names.map((name) => ({
    name,
    description: descriptionByName.get(name) || fallbackDescription,
    kind: 'template',
    source: 'skill',
  }));
}

/** Keeps the one from the earliest list among commands with the same name. */
export function combineSlashCommands(...lists: (readonly SlashCommandItem[])[]): SlashCommandItem[] {
  return [...Map.groupBy(lists.flat(), ({ name }) => name).values()].flatMap((namesakes) => namesakes.slice(0, 1));
}

/** The commands in an agent's capability record, for use before a conversation exists. */
export function parseRuntimeSlashCommands(
  capabilities?: { available_commands?: unknown; handshake?: { available_commands?: unknown } | null } | null,
): SlashCommandItem[] {
  const source = capabilities?.available_commands ?? capabilities?.handshake?.available_commands;
  const value = typeof source === 'string' ? parseJson(source) : source;
  const candidates = isRecord(value) ? [value.available_commands, value.commands] : [value];
  return mapAcpSlashCommands(candidates.find(Array.isArray) ?? []);
}

/** The home page's list. An agent that reports commands lists its skills among them. */
export function mergeSlashCommands(sources: {
  builtinCommands: readonly SlashCommandItem[];
  agentCommands?: readonly SlashCommandItem[];
  selectedSkills: readonly string[];
  descriptionByName: ReadonlyMap<string, string>;
  skillFallbackDescription: string;
}): SlashCommandItem[] {
  const { builtinCommands, agentCommands = [], selectedSkills, descriptionByName, skillFallbackDescription } = sources;
  const skills = agentCommands.length > 0 ? [] : selectedSkills;
  return combineSlashCommands(
    builtinCommands,
    agentCommands,
    buildSkillSlashCommands(skills, descriptionByName, skillFallbackDescription),
  );
}

/** The commands that the text asks for, the one that it names in full first: none unless it is a slash and one word. */
export function filterSlashCommands(text: string, commands: readonly SlashCommandItem[]): SlashCommandItem[] {
  const query = getSlashQuery(text);
  const found = query === undefined ? [] : commands.filter(({ name }) => findMatchIndices(name, query));
  return found.toSorted((one, other) => Number(other.name === query) - Number(one.name === query));
}

export function getSlashQuery(text: string): string | undefined {
  return /^\/([\p{L}\p{N}_-]*)$/u.exec(text)?.[1];
}

/** The positions of the query's first occurrence, whatever the letter case; nothing when it does not occur. */
export function findMatchIndices(label: string, query: string): number[] | undefined {
  const wanted = query.trim().toLowerCase();
  const start = label.toLowerCase().indexOf(wanted);
  return start < 0 ? undefined : Array.from({ length: wanted.length }, (_, offset) => start + offset);
}
