import type { TFunction } from 'i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ConfigOption, ConfigOptionAnswer } from '../../../common/records/config-option.ts';
import { type RuntimeSelectOption, THOUGHT_LEVEL_IDS, translateEffort } from '../../base/menus/select-option.ts';
import { createStore } from '../../base/react/store.ts';
import { trackChoice } from './choices-under-way.ts';
import { ensureConversationRuntime } from './ensure-runtime.ts';
import { shareInFlight } from './parts/in-flight.ts';

/** The settings of running agents (mode, model, thought level), shared by all views of a conversation. */

export type ConfigSetStatus = { state: 'idle' } | { state: 'setting'; optionId: string; requestedValue: string };

/** By option id: values that the agent accepted and applies when its next turn starts. */
export type PendingConfigValues = Readonly<Record<string, string>>;

export interface ConfigOptionsPort {
  load(conversationId: string): Promise<ConfigOption[] | null | undefined>;
  setConfigOption?(conversationId: string, optionId: string, value: string): Promise<ConfigOptionAnswer>;
  isConfigOptionBlocked?(conversationId: string, optionId: string, category: string): boolean;
}

export interface ConfigState {
  configOptions: ConfigOption[] | null;
  setStatus: ConfigSetStatus;
  pendingValues: PendingConfigValues;
}

export interface ConfigChange {
  conversationId: string;
  optionId: string;
  value: string;
  port: ConfigOptionsPort;
  prepare?(): Promise<unknown> | undefined;
  isBlocked(): boolean;
}

export const DEFAULT_CONFIG_OPTIONS_PORT: ConfigOptionsPort = {
  load: async (conversationId) => (await ensureConversationRuntime(conversationId))?.config_options,
};

export const NO_CONFIG: ConfigState = { configOptions: null, setStatus: { state: 'idle' }, pendingValues: {} };

export const configStore = createStore<ReadonlyMap<string, ConfigState>>(new Map());

export function getConfigState(conversationId: string): ConfigState {
  return configStore.get().get(conversationId) ?? NO_CONFIG;
}

export const loadConfigOptions = shareInFlight(async (conversationId, port: ConfigOptionsPort) => {
  const before = getConfigState(conversationId).configOptions;
  const configOptions = (await port.load(conversationId)) ?? null;
  // The socket can overtake an answer, and every change comes over it: a list that came meanwhile stays.
  const held = getConfigState(conversationId).configOptions;
  if (held !== before) return held;
  if (configOptions) patch(conversationId, { configOptions });
  return configOptions;
});

/** Takes a list that the agent itself vouches for. Values that it shows are no longer pending. */
export function observeConfigOptions(conversationId: string, configOptions: ConfigOption[]): void {
  const pending = Object.entries(getConfigState(conversationId).pendingValues);
  const waiting = pending.filter(([id, value]) => !isConfigValueObserved(configOptions, id, value));
  patch(conversationId, { configOptions, pendingValues: Object.fromEntries(waiting) });
}

/** Answers the list after the change. When that does not show the value, the change waits for the next turn. */
export function changeConfigOption(change: ConfigChange): Promise<ConfigOption[]> {
  return trackChoice(change.conversationId, makeChange(change));
}

async function makeChange(change: ConfigChange): Promise<ConfigOption[]> {
  const { conversationId, optionId, value, port } = change;
  const refuseIf = (isRefused: boolean) => {
    if (isRefused) throw new Error('config_update_in_progress');
  };

  refuseIf(isRuntimeConfigSetting(getConfigState(conversationId).setStatus) || change.isBlocked());
  patch(conversationId, { setStatus: { state: 'setting', optionId, requestedValue: value } });
  try {
    // A restart may begin during any of the waits.
    await change.prepare?.();
    refuseIf(change.isBlocked());
    await loadConfigOptions(conversationId, port);
    refuseIf(change.isBlocked());
    return acceptAnswer(change, await (port.setConfigOption ?? sendChange)(conversationId, optionId, value));
  } finally {
    patch(conversationId, { setStatus: NO_CONFIG.setStatus });
  }
}

export function isRuntimeConfigSetting(status: ConfigSetStatus): boolean {
  return status.state === 'setting';
}

export function isConfigValueObserved(
  options: readonly ConfigOption[] | undefined,
  id: string,
  value: string,
): boolean {
  return options?.find((option) => option.id === id)?.current_value === value;
}

export function selectConfigOption(
  options: readonly ConfigOption[] | null,
  category: string,
  ids: readonly string[] = [category],
): RuntimeSelectOption | null {
  const option = options?.find((one) => one.category === category) ?? options?.find(({ id }) => ids.includes(id));
  if (option?.type !== 'select') return null;
  return {
    id: option.id,
    category,
    currentValue: option.current_value || null,
    options: option.options.map(({ value, name, description }) => ({ value, label: name || value, description })),
  };
}

/** Levels that the agent calls only by their value get our words. */
export function selectThoughtLevel(options: readonly ConfigOption[] | null, t: TFunction): RuntimeSelectOption | null {
  const option = selectConfigOption(options, 'thought_level', THOUGHT_LEVEL_IDS);
  if (!option) return null;
  const levels = option.options.map((level) =>
    level.label.toLowerCase() === level.value
      ? { ...level, label: translateEffort(t, level.value, level.label) }
      : level,
  );
  return { ...option, options: levels };
}

function acceptAnswer({ conversationId, optionId, value }: ConfigChange, answer: ConfigOptionAnswer): ConfigOption[] {
  const { confirmation, config_options } = answer;
  const { pendingValues, configOptions } = getConfigState(conversationId);
  if (confirmation === 'pending_next_turn') {
    const pending = { ...pendingValues, [optionId]: value };
    patch(conversationId, { pendingValues: pending, configOptions: config_options ?? configOptions });
  } else if (confirmation === 'observed' && isConfigValueObserved(config_options, optionId, value)) {
    // This change takes the place of an earlier one of the same option that still waited.
    const { [optionId]: _replaced, ...others } = pendingValues;
    patch(conversationId, { pendingValues: others });
    observeConfigOptions(conversationId, config_options);
  } else {
    throw new Error(confirmation === 'command_ack' ? 'command_ack' : 'config_not_observed');
  }
  return config_options;
}

function sendChange(conversation_id: string, option_id: string, value: string): Promise<ConfigOptionAnswer> {
  return ipcBridge.acpConversation.setConfigOption.invoke({ conversation_id, option_id, value });
}

function patch(conversationId: string, change: Partial<ConfigState>): void {
  configStore.update((all) => new Map(all).set(conversationId, { ...getConfigState(conversationId), ...change }));
}
