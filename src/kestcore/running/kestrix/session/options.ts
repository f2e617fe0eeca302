import { RequestError, type SessionConfigOption } from '@agentclientprotocol/sdk/unstable';
import {
  KESTRIX_MODE_CHOICES,
  KESTRIX_MODES,
  type KestrixMode,
  MODE_OPTION_ID,
  type ModelAccess,
  type ModelChoice,
  THOUGHT_LEVEL_OPTION_ID,
} from '../../../base/acp/kestrix-contract.ts';
import { type ThoughtLevel, thoughtLevelsOf } from '../model/abilities.ts';
import type { Entry } from './journal.ts';

export function modeOf(entries: readonly Entry[]): KestrixMode {
  return entries.findLast((entry) => entry.type === 'mode')?.mode ?? 'default';
}

/** The chosen level rests while the model does not have it. */
export function thoughtLevelOf(entries: readonly Entry[], model: ModelChoice): ThoughtLevel {
  const chosen = entries.findLast((entry) => entry.type === 'thought-level')?.level;
  return thoughtLevelsOf(model).find((level) => level === chosen) ?? 'auto';
}

/** No name tells it for sure, so a model gets pictures until its provider refuses one. */
export function seesImages(entries: readonly Entry[], model: ModelAccess): boolean {
  if (model.imageInput !== 'auto') return model.imageInput === 'on';
  const { server, name } = blindEntryFor(model);
  return !entries.some((entry) => entry.type === 'blind' && entry.server === server && entry.name === name);
}

export function blindEntryFor({ baseUrl, name }: ModelAccess) {
  // The rest of the address may hold a key.
  return { type: 'blind', server: URL.parse(baseUrl)?.origin, name } as const;
}

export function configOptionsOf(entries: readonly Entry[], model: ModelChoice | undefined): SessionConfigOption[] {
  const mode: SessionConfigOption = {
    id: MODE_OPTION_ID,
    name: 'Mode',
    category: 'mode',
    type: 'select',
    currentValue: modeOf(entries),
    options: KESTRIX_MODE_CHOICES,
  };
  if (!model || thoughtLevelsOf(model).length === 0) return [mode];
  const thoughtLevel: SessionConfigOption = {
    id: THOUGHT_LEVEL_OPTION_ID,
    name: 'Thought level',
    category: 'thought_level',
    type: 'select',
    currentValue: thoughtLevelOf(entries, model),
    // The windows translate a level whose name is its value.
    options: thoughtLevelsOf(model).map((level) => ({ value: level, name: level })),
  };
  return [mode, thoughtLevel];
}

export function entryForOption(optionId: string, value: unknown, model: ModelChoice | undefined): Entry {
  const mode = KESTRIX_MODES.find((each) => each === value);
  if (optionId === MODE_OPTION_ID && mode) return { type: 'mode', mode };
  const level = model && thoughtLevelsOf(model).find((each) => each === value);
  if (optionId === THOUGHT_LEVEL_OPTION_ID && level) return { type: 'thought-level', level };
  throw RequestError.invalidParams(undefined, `"${optionId}" cannot be "${value}"`);
}
