/*
 * Keeps the answers of the browser tools to the greeting and to the request for their list in a
 * file below the home folder, so that a later run can give them without starting the tools. The
 * whole file is read once at the start and written anew with each answer that is kept. Its name
 * depends on the tools' package manifest and flags, so a change in either begins with an empty
 * store.
 */
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fieldsOf, isRecord, parseJson } from '../../../common/values.ts';
import { BROWSER_TOOLS_ENTRY, BROWSER_TOOLS_FLAGS } from './browser-tools-entry.ts';

/** What is looked at here in the protocol's messages. */
export interface Message {
  id?: unknown;
  method?: unknown;
  params?: unknown;
  result?: unknown;
  error?: unknown;
}

export type KnownAnswers = ReturnType<typeof readKnownAnswers>;

/** What the tools say of themselves does not change before their next version, so it is kept from an earlier run. */
export function readKnownAnswers() {
  // Five levels up from the entry's folder is the root of its package.
  const manifest = readFileSync(new URL('../../../../../package.json', BROWSER_TOOLS_ENTRY), 'utf8');
  const edition = hash('sha256', manifest + BROWSER_TOOLS_FLAGS.join()).slice(0, 16);
  const file = join(homedir(), '.cache/orvel-rure', `browser-tools-${edition}.json`);
  const answers = readRecord(file);

  return {
    find: (request: Message): unknown => answers[keyOf(request) ?? ''],
    isWorthKeeping: (request: Message): boolean => keyOf(request) !== undefined,
    // Call it only for requests that isWorthKeeping accepts, since others have no key of their
    // own.
    keep(request: Message, result: unknown): void {
      answers[keyOf(request) ?? ''] = result;
      try {
        mkdirSync(dirname(file), { recursive: true });
        // Written under a name of this process and then renamed, so that servers running at the
        // same time do not write into one another's file or read half of one.
        writeFileSync(`${file}.${process.pid}`, JSON.stringify(answers));
        renameSync(`${file}.${process.pid}`, file);
      } catch (error) {
        // Goes to standard error, as standard output carries the protocol.
        console.error('The list of tools could not be kept for the next start:', error);
      }
    },
  };
}

/**
 * The greeting is kept per protocol version, because the answer depends on it. A list request with
 * a cursor asks for a further page and has no key.
 */
function keyOf({ method, params }: Message): string | undefined {
  const { protocolVersion, cursor } = fieldsOf(params);
  if (method === 'initialize') return `${method} ${protocolVersion}`;
  return method === 'tools/list' && cursor === undefined ? method : undefined;
}

function readRecord(file: string): Record<string, unknown> {
  try {
    const stored = parseJson(readFileSync(file, 'utf8'));
    return isRecord(stored) ? stored : {};
  } catch {
    // There is none before the first run.
    return {};
  }
}
