import type { FileRef } from '../../../common/records/file.ts';
import { isRecord, itemsOf, textOf, textsOf } from '../../../common/values.ts';
import { generateId } from '../../base/values/id.ts';
import { isSelectedSession, type SelectedSession } from '../../state/conversations/selected-session.ts';
import { dedupeFileRefs, isFileRef } from '../../state/files/file-ref.ts';

export const COMMAND_QUEUE_MAX_ITEMS = 20;
export const COMMAND_QUEUE_MAX_INPUT_CHARS = 20_000;
export const COMMAND_QUEUE_MAX_FILES = 50;
export const COMMAND_QUEUE_MAX_BYTES = 256 * 1024;

export interface QueuedCommand {
  /** The id is also the name of the message, so that it is taken once. */
  id: string;
  /** The text as it was typed, without the skill rules. */
  input: string;
  files: FileRef[];
  /** The conversations that the message mentions. */
  sessions?: SelectedSession[];
  skillNames?: string[];
  /** The executor appends these to the input. */
  skillRules?: string;
  created_at: number;
}

export type CommandDraft = Omit<QueuedCommand, 'id' | 'created_at'>;

export interface CommandQueueState {
  /** Head first. */
  items: QueuedCommand[];
  isPaused: boolean;
  /** Why it is paused. Otherwise the head could not leave. */
  hasFailedTurn?: boolean;
  mode: 'manual' | 'auto';
}

export type QueueRefusal = 'queueFull' | 'emptyInput' | 'inputTooLong' | 'tooManyFiles' | 'queueTooLarge';

export const EMPTY_QUEUE: CommandQueueState = { items: [], isPaused: false, mode: 'manual' };

export function createQueuedCommand(draft: CommandDraft): QueuedCommand {
  return { id: generateId(36), ...cleanDraft(draft), created_at: Date.now() };
}

/** The first limit that the state breaks. */
export function validateCommandQueueState(state: CommandQueueState): QueueRefusal | undefined {
  const { items } = state;
  if (items.length > COMMAND_QUEUE_MAX_ITEMS) return 'queueFull';
  if (items.some(({ input }) => !input.trim())) return 'emptyInput';
  if (items.some(({ input }) => input.length > COMMAND_QUEUE_MAX_INPUT_CHARS)) return 'inputTooLong';
  if (items.some(({ files }) => files.length > COMMAND_QUEUE_MAX_FILES)) return 'tooManyFiles';
  if (new TextEncoder().encode(JSON.stringify(state)).length > COMMAND_QUEUE_MAX_BYTES) return 'queueTooLarge';
  return undefined;
}

/** Makes a valid state of whatever was stored: broken items go, and the first one beyond a limit ends the list. */
export function normalizeCommandQueueState(value: unknown): CommandQueueState {
  if (!isRecord(value)) return EMPTY_QUEUE;
  const mode = value.mode === 'auto' ? 'auto' : 'manual';
  const isPaused = value.isPaused === true;
  const items: QueuedCommand[] = [];
  for (const item of itemsOf(value.items).map(normalizeQueuedCommand)) {
    if (!item) continue;
    if (validateCommandQueueState({ items: [...items, item], isPaused, mode })) break;
    items.push(item);
  }
  return {
    items,
    isPaused: isPaused && items.length > 0,
    ...(isPaused && value.hasFailedTurn === true && { hasFailedTurn: true }),
    mode,
  };
}

/** Puts the item where the other one was. */
export function moveQueuedCommand(items: QueuedCommand[], activeId: string, overId?: string): QueuedCommand[] {
  const active = items.find(({ id }) => id === activeId);
  const target = items.findIndex(({ id }) => id === overId);
  return active && target >= 0 ? items.filter((item) => item !== active).toSpliced(target, 0, active) : items;
}

function normalizeQueuedCommand(value: unknown): QueuedCommand | undefined {
  if (!isRecord(value)) return undefined;
  const { id, input, files, created_at, skillRules } = value;
  if (typeof id !== 'string' || typeof input !== 'string' || !Array.isArray(files) || !files.every(isFileRef)) {
    return undefined;
  }
  if (typeof created_at !== 'number' || !Number.isFinite(created_at)) return undefined;
  const draft = cleanDraft({
    input,
    files,
    sessions: itemsOf(value.sessions).filter(isSelectedSession),
    skillNames: textsOf(value.skillNames),
    skillRules: textOf(skillRules),
  });
  const item = { id, ...draft, created_at };
  const refusal = validateCommandQueueState({ ...EMPTY_QUEUE, items: [item] });
  return refusal && refusal !== 'queueTooLarge' ? undefined : item;
}

function cleanDraft({ input, files, sessions = [], skillNames = [], skillRules }: CommandDraft): CommandDraft {
  const mentioned = sessions.filter(isSelectedSession);
  return {
    input,
    files: dedupeFileRefs(files),
    ...(mentioned.length > 0 && { sessions: mentioned }),
    ...(skillNames.length > 0 && { skillNames: [...skillNames] }),
    ...(skillRules && { skillRules }),
  };
}
