/*
 * Keeps the state of an agent's sessions and stores a part of it in one JSON file per session,
 * inside the session's working folder. A new session starts from defaults, and a loaded one is
 * such a new session with the saved fields laid over it. Options, servers and a running turn
 * therefore do not outlive the process.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type McpServer, RequestError, type SessionConfigOption } from '@agentclientprotocol/sdk/unstable';

/**
 * `--modes=ask,code` replaces the default modes with "ask" and "code", and the first becomes the
 * mode of new sessions.
 */
const ownModes = process.argv.find((flag) => flag.startsWith('--modes='))?.split('=')[1];

const CHOICES = {
  mode: ownModes?.split(',') ?? ['default', 'plan', 'yolo'],
  model: ['small', 'large'],
  thought_level: ['low', 'high'],
  flavour: ['plain', 'spicy', 'ignored'],
};

export interface Session {
  id: string;
  cwd: string;
  /** All that outlives the process. */
  words: string[];
  options: Record<string, string>;
  servers: McpServer[];
  isLost?: boolean;
  isForgotten?: boolean;
  turn?: { stop: AbortController; inbox: { text: string; settle(wasRead: boolean): void }[] };
}

export function createSession(cwd: string): Session {
  const options = { mode: CHOICES.mode[0] ?? '', model: 'small', thought_level: 'low', flavour: 'plain' };
  return { id: randomUUID(), cwd, words: [], options, servers: [] };
}

export function saveSession({ cwd, id, words, isForgotten }: Session): void {
  mkdirSync(folderIn(cwd), { recursive: true });
  // An undefined `isForgotten` is dropped by JSON, so it is absent after loading as well.
  writeFileSync(join(folderIn(cwd), id), JSON.stringify({ words, isForgotten }));
}

export function loadSession(cwd: string, id: string): Session {
  const file = join(folderIn(cwd), id);
  if (!existsSync(file)) throw RequestError.sessionNotFound(id);
  // The order matters: the given id must override the random one from `createSession`.
  return { ...createSession(cwd), id, ...JSON.parse(readFileSync(file, 'utf8')) };
}

export function describeOptions({ options }: Session): SessionConfigOption[] {
  return Object.entries(CHOICES).map(([id, values]) => ({
    id,
    name: toLabel(id),
    category: id === 'flavour' ? undefined : id,
    type: 'select',
    currentValue: options[id] ?? '',
    options: values.map((value) => ({ value, name: toLabel(value) })),
  }));
}

const folderIn = (cwd: string) => join(cwd, '.scripted-agent');
const toLabel = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).replace('_', ' ');
