import { resolve } from 'node:path';
import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import type { ProposedFile, RequestScope } from '../../../../common/records/confirmation.ts';
import { fieldsOf, isRecord, parseJson, textOf } from '../../../../common/values.ts';
import { fileChangesIn, textIn } from '../transcript/tool-rows.ts';

const KIMI_REQUEST = 'Requesting approval to ';
/** Where a command runs: each agent has a name of its own for it. */
const DIRECTORY_NAMES = ['cwd', 'workdir', 'directory'];
/** What tells nothing more of how a command runs. */
const TOLD_OF_COMMAND = [...DIRECTORY_NAMES, 'timeout', 'timeout_seconds'];

/** Adds to a request what its agent has told of the call before, and does not repeat. */
export function withKnownInput(asked: ToolCallUpdate, known: ToolCallUpdate | undefined): ToolCallUpdate {
  if (!known) return asked;
  // OpenCode repeats only what it checks, if anything.
  if (isRecord(known.rawInput) && isRecord(asked.rawInput)) {
    return { ...asked, rawInput: { ...known.rawInput, ...asked.rawInput } };
  }
  // Kimi has told the input as a text, and its request says only a sentence in place of that.
  const told = asked.content?.filter((item) => !textIn({ ...asked, content: [item] })?.startsWith(KIMI_REQUEST));
  const rawInput = told?.length === asked.content?.length ? undefined : parseJson(textIn(known) ?? '');
  if (!told || !isRecord(rawInput)) return asked;
  const { path, content: newText, mode } = rawInput;
  const isFile = known.kind === 'edit' && typeof path === 'string' && typeof newText === 'string' && mode !== 'append';
  return { ...asked, rawInput, content: isFile ? [...told, { type: 'diff', path, newText }] : told };
}

/**
 * Reads out of an agent's own words what a "yes" would cover. `workspace` is the conversation's own folder, and `written`
 * are the files that somebody has written since the user was first asked.
 */
export function readScope(call: ToolCallUpdate, workspace: string, written: readonly string[] = []): RequestScope {
  const { command, ...input } = fieldsOf(call.rawInput);
  const file_changes = listFiles(call).map(
    (file): ProposedFile =>
      written.includes(file.file_name) ? { ...file, notes: ['changedSince', ...(file.notes ?? [])] } : file,
  );
  const isToldByFiles = file_changes.length > 0 && ['edit', 'delete', 'move'].includes(call.kind ?? '');
  const said = { description: textIn(call) ?? textOf(input.description ?? input.reason), file_changes };
  if (!command || typeof command !== 'string') {
    return { ...said, settings: isToldByFiles ? undefined : fieldsOf(call.rawInput) };
  }
  const named = DIRECTORY_NAMES.map((name) => textOf(input[name])).find(Boolean);
  const directory = named && resolve(workspace, named);
  // What is off does not change how a shell runs a command. Another tool may do more unless it is told not to.
  const settings = Object.entries(input).filter(
    ([name, value]) => !TOLD_OF_COMMAND.includes(name) && (value || call.kind !== 'execute'),
  );
  return {
    ...said,
    command,
    settings: Object.fromEntries(settings),
    directory: directory === resolve(workspace) ? undefined : directory,
  };
}

/** Codex tells a file that moves only under its new name, and keeps very large changes to itself. */
function listFiles(call: ToolCallUpdate): ProposedFile[] {
  const changes = fileChangesIn(call).map((change): ProposedFile => {
    const isDeleted = call.content?.some(
      (item) => item.type === 'diff' && item.path === change.file_name && item._meta?.kind === 'delete',
    );
    return isDeleted ? { ...change, notes: ['deletion'] } : change;
  });
  // Without any change, the input tells what will happen.
  if (call.kind !== 'edit' || (changes.length === 0 && isRecord(call.rawInput))) return changes;
  const told = new Set(changes.map(({ file_name }) => file_name));
  const places = new Set(call.locations?.map(({ path }) => path));
  const [moved, untold] = [[...told.difference(places)], [...places.difference(told)]];
  if (moved.length === untold.length) {
    return changes.map((change) => ({ ...change, old_name: untold[moved.indexOf(change.file_name)] }));
  }
  const hidden = untold.map((path): ProposedFile => ({ file_name: path, file_diff: '', notes: ['untoldChange'] }));
  return [...changes, ...hidden];
}

/** Codex gives words with the lines around them, which may be the whole file, and Gemini's "replace" always gives that. */
export function replacesWords(item: ToolCallContent, call: ToolCallUpdate): boolean {
  return (item._meta?.kind === 'update' && !isMoved(item, call)) || call.toolCallId.startsWith('replace__');
}

/** Whether the file comes there from another place. Codex does that also where there is one, which is then lost. */
export function isMoved(item: ToolCallContent, { locations }: ToolCallUpdate): boolean {
  const isTold = item.type !== 'diff' || !locations?.length || locations.some(({ path }) => path === item.path);
  return item._meta?.kind === 'update' && !isTold;
}
