/*
 * Fetches the managed agents and turns their loosely typed capabilities into choices of model,
 * mode and thought level. The parsers share one path: `readConfigOptions` unwraps the list, then
 * `toSelectOption` and `readChoices` bring an option into one shape. For models and modes the
 * older fields are read only when that path yields no choices. Whatever does not fit a known form
 * is read as empty.
 */
import useSWR, { type SWRConfiguration } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AgentModelInfo, ManagedAgent } from '../../../common/records/agent.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { type RuntimeSelectOption, type SelectChoice, THOUGHT_LEVEL_IDS } from '../../base/menus/select-option.ts';

/** What an agent offers before a conversation exists, read from what its last session reported. */

export const MANAGED_AGENTS_KEY = 'agents.managed';

/** Agents have reported these in several forms, also as JSON text. */
export interface RuntimeCapabilities {
  config_options?: unknown;
  available_models?: unknown;
  available_modes?: unknown;
}

export type RuntimeModelInfo = AgentModelInfo;

export interface RuntimeModeOptions {
  currentMode?: string;
  options: SelectChoice[];
}

type Fields = Record<string, unknown>;

/**
 * One shared array, so that hooks depending on the list see the same reference on each render
 * until the agents are loaded.
 */
const NO_AGENTS: ManagedAgent[] = [];

/** Empty until loaded, and when the agents cannot be listed. */
export function useManagedAgents(): ManagedAgent[] {
  const { data } = useManagedAgentsQuery();
  return Array.isArray(data) ? data : NO_AGENTS;
}

/**
 * The callers share one key and so one cached list, and a `mutate` of that key refreshes them
 * together.
 */
export function useManagedAgentsQuery(options?: SWRConfiguration) {
  return useSWR<ManagedAgent[], unknown>(
    MANAGED_AGENTS_KEY,
    () => ipcBridge.acpConversation.getManagedAgents.invoke(),
    options,
  );
}

export function buildManagedAgentSearchText(agent: Partial<ManagedAgent>, locale: string): string {
  const { name, name_i18n, description, description_i18n, backend, command, agent_source_info } = agent;
  // Plain and translated texts both go in, so a search finds either. The result is lower-cased, so
  // the query must be as well.
  const texts = [name, name_i18n?.[locale], description, description_i18n?.[locale]];
  return [...texts, backend, command, agent_source_info?.binary_name].filter(Boolean).join(' ').toLowerCase();
}

export function parseRuntimeModelInfo(capabilities: RuntimeCapabilities | null | undefined): RuntimeModelInfo | null {
  const option = findSelect(capabilities, 'model');
  // A select without usable choices counts as absent, and the older form gets its turn.
  if (option?.options.length) return toModelInfo(option.options, option.currentValue);

  const older = readRecord(capabilities?.available_models);
  const choices = readChoices(older.available_models, ['id', 'value'], ['label', 'name']);
  if (choices.length === 0) return null;
  const currentId = firstText(older, ['current_model_id', 'currentModelId']);
  return toModelInfo(choices, currentId, firstText(older, ['current_model_label', 'currentModelLabel']));
}

/** The first name is the current one. */
export function buildModelInfoFromNames(names: readonly string[]): RuntimeModelInfo | null {
  return names.length > 0 ? toModelInfo(names.map((name) => ({ value: name, label: name }))) : null;
}

export function parseRuntimeModeOptions(capabilities: RuntimeCapabilities | null | undefined): RuntimeModeOptions {
  const option = findSelect(capabilities, 'mode');
  if (option?.options.length) return { currentMode: option.currentValue ?? undefined, options: option.options };

  const older = readRecord(capabilities?.available_modes);
  const options = readChoices(older.available_modes, ['id', 'value'], ['name', 'label']);
  if (options.length === 0) return { options };
  return { currentMode: firstText(older, ['current_mode_id', 'currentModeId']), options };
}

export function parseRuntimeThoughtLevel(
  capabilities: RuntimeCapabilities | null | undefined,
): RuntimeSelectOption | null {
  const options = readConfigOptions(capabilities);
  // The category is sought in the whole list before any id, so an option with a known id cannot
  // beat one with the category. The type is checked only afterwards: a match that is no select
  // gives null, and no second option is tried.
  const option =
    options.find(({ category }) => category === 'thought_level') ??
    options.find(({ id }) => THOUGHT_LEVEL_IDS.includes(String(id)));
  return option?.type === 'select' ? toSelectOption(option, 'thought_level') : null;
}

function findSelect(capabilities: RuntimeCapabilities | null | undefined, category: string) {
  const option = readConfigOptions(capabilities).find((one) => one.category === category && one.type === 'select');
  return option && toSelectOption(option, category);
}

function toSelectOption(option: Fields, category: string): RuntimeSelectOption {
  return {
    id: firstText(option, ['id']) ?? category,
    category,
    currentValue: firstText(option, ['current_value', 'selected_value', 'currentValue']) ?? null,
    options: readChoices(option.options, ['value'], ['label', 'name']),
  };
}

/**
 * Without a current id the first choice is the current one. An id that is not among the choices is
 * kept and serves as its own label: with `a` and `b` on offer and `c` current, the label is `c`.
 */
function toModelInfo(choices: SelectChoice[], currentId?: string | null, currentLabel?: string): RuntimeModelInfo {
  const available_models = choices.map(({ value, ...texts }) => ({ id: value, ...texts }));
  const id = currentId ?? available_models[0]?.id ?? null;
  const label = currentLabel ?? available_models.find((model) => model.id === id)?.label ?? id;
  return { current_model_id: id, current_model_label: label, available_models };
}

function readConfigOptions(capabilities: RuntimeCapabilities | null | undefined): Fields[] {
  const value = readJson(capabilities?.config_options);
  // The list may stand alone or under its own name inside a record.
  const list = isRecord(value) ? value.config_options : value;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

function readChoices(list: unknown, valueFields: string[], labelFields: string[]): SelectChoice[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry: unknown) => {
    // A bare `'y'` becomes `{ value: 'y' }`, so `valueFields` must contain `value` for such
    // entries to survive.
    const fields = isRecord(entry) ? entry : { value: entry };
    const value = firstText(fields, valueFields);
    // Numbers and blank texts are no values for `firstText`, so their entries drop out here.
    if (!value) return [];
    const description = firstText(fields, ['description']);
    return { value, label: firstText(fields, labelFields) ?? value, ...(description && { description }) };
  });
}

/**
 * The order of `names` is the order of preference. Blank texts are passed over, but the text that
 * is found comes back untrimmed.
 */
function firstText(fields: Fields, names: string[]): string | undefined {
  return names.map((name) => fields[name]).find((text): text is string => typeof text === 'string' && !!text.trim());
}

function readRecord(value: unknown): Fields {
  const parsed = readJson(value);
  return isRecord(parsed) ? parsed : {};
}

function readJson(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}
