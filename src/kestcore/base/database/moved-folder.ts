import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import type { Database } from './database.ts';

/** Ours, and specific enough not to be found inside the path of a folder that belongs to somebody else. */
const FOLDERS = [`conversations${sep}temp-`, `uploads${sep}`, `tool-pictures${sep}`, `versions${sep}`];

const PLAIN_PATHS = [
  `UPDATE project_folders SET path = ${moved('path')} WHERE instr(path, :root) = 1`,
  `UPDATE teams SET workspace = ${moved('workspace')} WHERE instr(workspace, :root) = 1`,
];
const PATHS_IN_JSON = [
  `UPDATE conversations SET record = ${moved('record')} WHERE instr(record, :root)`,
  `UPDATE conversation_launches SET launch = ${moved('launch')} WHERE instr(launch, :root)`,
  `UPDATE artifacts SET record = ${moved('record')} WHERE instr(record, :root)`,
  // Where a compact content exists, the full one may be huge, so it is only read when its paths matter.
  `UPDATE messages SET compact_content = ${moved('compact_content')}, content = ${moved('content')}
   WHERE instr(coalesce(compact_content, content), :root)`,
];

/**
 * On another machine, or for another user, the work folder has another path, and each chat without a project would look
 * for its files at the old one. Workspaces have names of their own, so finding them here proves the move.
 */
export function followMove({ sql, transaction }: Database, workFolder: string): void {
  const workspaces = sql<{ path: string }>(
    `SELECT path FROM project_folders WHERE path LIKE '%_conversations_temp-%'`,
  ).all();
  const byRoot = Map.groupBy(workspaces, ({ path }) => dirname(dirname(path)));
  const here = existsSync(workFolder) ? realpathSync(workFolder) : workFolder;

  for (const [root, known] of byRoot) {
    // A folder that was copied or merely replaced by another choice is still used where it is.
    if (root === here || existsSync(join(root, 'conversations'))) continue;
    if (!known.some(({ path }) => existsSync(join(here, 'conversations', basename(path))))) continue;
    console.info(`[database] What was in ${root} is now in ${here}`);
    transaction(() => {
      for (const statement of PLAIN_PATHS) sql(statement).run(nameMove(root, here));
      for (const statement of PATHS_IN_JSON) sql(statement).run(nameMove(root, here, toJsonText));
    });
  }
}

function moved(column: string): string {
  return FOLDERS.reduce((text, _, index) => `replace(${text}, :from${index}, :to${index})`, column);
}

function nameMove(from: string, to: string, spell = (path: string) => path): Record<string, string> {
  const names = FOLDERS.flatMap((folder, index) => [
    [`from${index}`, spell(join(from, folder))],
    [`to${index}`, spell(join(to, folder))],
  ]);
  return { root: spell(from + sep), ...Object.fromEntries(names) };
}

const toJsonText = (path: string) => JSON.stringify(path).slice(1, -1);
