import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import type { Database } from './database.ts';

/** Ours, and specific enough not to be found inside the path of a folder that belongs to somebody else. */
const FOLDERS = [`conversations${sep}temp-`, `uploads${sep}`, `tool-pictures${sep}`, `versions${sep}`];

const PLAIN_PATHS = [
  // A folder whose place the person has opened as a project since keeps its old path, as no two may share one.
  `UPDATE OR IGNORE project_folders SET path = ${moved('path')} WHERE instr(path, :root) = 1`,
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
  const here = existsSync(workFolder) ? realpathSync(workFolder) : workFolder;
  const home = join(here, 'conversations');
  const elsewhere = sql<{ path: string }>(
    `SELECT path FROM project_folders
     WHERE role = 'workspace' AND instr(path, ?) != 1 AND path LIKE '%_conversations_temp-%'`,
  ).all(home + sep);
  if (elsewhere.length === 0 || !existsSync(home)) return;

  const names = new Set(readdirSync(home));
  const isTaken = (path: string) =>
    sql(`SELECT 1 FROM project_folders WHERE role = 'workspace' AND path = ?`).get(path) !== undefined;
  const isHere = (name: string) => names.has(name) && !isTaken(join(home, name));
  for (const [root, known] of Map.groupBy(elsewhere, ({ path }) => dirname(dirname(path)))) {
    // Looked for here first: whoever asks a network drive that has gone may wait for ever.
    if (!known.some(({ path }) => isHere(basename(path)))) continue;
    // A folder that was copied or merely replaced by another choice is still used where it is.
    if (existsSync(join(root, 'conversations'))) continue;
    console.info(`[database] What was in ${root} is now in ${here}`);
    const moves = new Map([
      [findFormer(workFolder, root, here), workFolder],
      [root, here],
    ]);
    try {
      transaction(() => {
        for (const [from, to] of moves) {
          for (const statement of PLAIN_PATHS) sql(statement).run(nameMove(from, to));
          for (const statement of PATHS_IN_JSON) sql(statement).run(nameMove(from, to, toJsonText));
        }
      });
    } catch (error) {
      // On a full disk, say. Without a start, nobody could do anything about it.
      console.error('[database] The old paths stay until the next start:', error);
    }
  }
}

/** A Mac reaches the folder by a link in the person's home, by which pictures and uploads are named. */
function findFormer(link: string, root: string, here: string): string {
  let [from, to] = [root, here];
  while (basename(from) !== '' && basename(from) === basename(to)) [from, to] = [dirname(from), dirname(to)];
  return link.startsWith(to + sep) ? from + link.slice(to.length) : root;
}

function moved(column: string): string {
  return FOLDERS.reduce((text, _, index) => `replace(${text}, :from${index}, :to${index})`, column);
}

function nameMove(from: string, to: string, spell = (path: string) => path): Record<string, string> {
  const names = FOLDERS.flatMap((folder, index) => {
    // Pictures and versions lie in the data folder, which stays when only a chosen work folder has moved.
    const [top = folder] = folder.split(sep);
    const hasStayed = existsSync(join(from, top));
    return [
      [`from${index}`, spell(join(from, folder))],
      [`to${index}`, spell(join(hasStayed ? from : to, folder))],
    ];
  });
  return { root: spell(from + sep), ...Object.fromEntries(names) };
}

const toJsonText = (path: string) => JSON.stringify(path).slice(1, -1);
