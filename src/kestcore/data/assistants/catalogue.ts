/*
 * Builds the list of all assistants from three origins: the agents, the user's own rows and the
 * built-in texts. Each origin supplies a base, and the changes stored under the same id are laid
 * over it. The built-in bases are made once when the module loads; the rest is computed from the
 * agents and rows that the caller passes in.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEFAULT_LANGUAGE } from '../../../common/language.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { AssistantSource } from '../../../common/records/assistant.ts';
import { CODEX_AGENT_ID, KESTRIX_AGENT_ID } from '../agents/service.ts';
import texts from './builtin/texts.json' with { type: 'json' };
import { BLANK_DEFINITION, type Definition } from './definition.ts';
import type { StoredAssistant } from './store.ts';

export const BUTLER_ID = 'kestui-assistant';

export interface CatalogueEntry {
  id: string;
  source: AssistantSource;
  /** Before the user's changes. */
  base: Definition;
  /** With the user's changes. */
  definition: Definition;
  /**
   * The saved row, or an empty one if nothing has been saved for this id, so a caller can spread
   * it and save it back.
   */
  stored: StoredAssistant;
}

type Origin = Pick<CatalogueEntry, 'id' | 'source' | 'base'>;

/**
 * The position in texts.json becomes the `sort_order`. The plain fields hold the default language,
 * the `_i18n` fields all of them.
 */
const BUILTIN: Origin[] = Object.entries(texts).map(([id, { avatar, name, description, prompts }], sort_order) => ({
  id,
  source: 'builtin',
  base: {
    ...BLANK_DEFINITION,
    avatar,
    sort_order,
    name: name[DEFAULT_LANGUAGE],
    name_i18n: name,
    description: description[DEFAULT_LANGUAGE],
    description_i18n: description,
    prompts: prompts[DEFAULT_LANGUAGE],
    prompts_i18n: prompts,
    ...(id === BUTLER_ID && withSkills(['skill-creator', 'kestui-config', 'kestui-troubleshooting'])),
  },
}));

/** Generated assistants are derived anew at every call, so they come and go with their agents. */
export function listCatalogue(agents: readonly ManagedAgent[], rows: readonly StoredAssistant[]): CatalogueEntry[] {
  // A custom agent keeps its assistant even while it is missing. `sort_order` is the position
  // after this filter.
  const generated = agents
    .filter((agent) => agent.enabled && (agent.status !== 'missing' || agent.agent_source === 'custom'))
    .map(generateFor);
  // A row without a definition holds changes or preferences for an assistant of another origin, so
  // it adds none itself.
  const own = rows
    .flatMap(({ id, definition }): Origin[] => (definition ? [{ id, source: 'user', base: definition }] : []))
    .sort((a, b) => a.base.sort_order - b.base.sort_order);
  const rowsById = new Map(rows.map((row) => [row.id, row]));

  // The account edition has no engine of ours.
  const hasEngine = agents.some(({ id }) => id === KESTRIX_AGENT_ID);

  return [...generated, ...own, ...BUILTIN].map((origin) => {
    const stored = rowsById.get(origin.id) ?? { id: origin.id, changes: {}, preferences: {} };
    // The overlay is shallow: stored `defaults` replace those of the base as a whole, so they must
    // be complete when saved.
    const definition = { ...origin.base, ...stored.changes };
    // `definition` is a fresh object, so the stored choice is untouched and holds again once the
    // engine is listed.
    if (!hasEngine && definition.agent_id === KESTRIX_AGENT_ID) definition.agent_id = CODEX_AGENT_ID;
    return { ...origin, stored, definition };
  });
}

/**
 * The check comes first because only the ids in texts.json have a rules file; any other id gives
 * undefined.
 */
export function shippedRulesOf(id: string): string | undefined {
  if (!Object.hasOwn(texts, id)) return undefined;
  return readFileSync(join(import.meta.dirname, 'builtin', `${id}.md`), 'utf8');
}

/**
 * The list goes into both fields, since `resolveDefaults` reads `defaults.skills` and not
 * `enabled_skills`.
 */
function withSkills(names: string[]): Partial<Definition> {
  return { enabled_skills: names, defaults: { ...BLANK_DEFINITION.defaults, skills: { mode: 'fixed', value: names } } };
}

function generateFor(agent: ManagedAgent, sort_order: number): Origin {
  const { name, name_i18n, description, description_i18n } = agent;
  return {
    id: `generated-${agent.id}`,
    source: 'generated',
    base: {
      ...BLANK_DEFINITION,
      name,
      name_i18n,
      description,
      description_i18n,
      sort_order,
      avatar: agent.avatar ?? agent.icon,
      agent_id: agent.id,
    },
  };
}
