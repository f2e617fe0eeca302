import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import type { Folders } from '../process/options.ts';
import type { Database } from './database.ts';

/** Ours, and specific enough not to be found inside the path of a folder that belongs to somebody else. */
const FOLDERS = [
  `conversations${sep}temp-`,
  `uploads${sep}`,
  `tool-pictures${sep}`,
  `versions${sep}`,
  `media-studio${sep}`,
];

const PLAIN_PATHS = [
  // A folder whose place the person has opened as a project since keeps its old path, as no two may share one.
  `UPDATE OR IGNORE project_folders SET path = ${moved('path')} WHERE instr(path, :root) = 1`,
  `UPDATE teams SET workspace = ${moved('workspace')} WHERE instr(workspace, :root) = 1`,
];
const PATHS_IN_JSON = [
  `UPDATE conversations SET record = ${moved('record')} WHERE instr(record, :root)`,
  `UPDATE conversation_launches SET launch = ${moved('launch')} WHERE instr(launch, :root)`,
  `UPDATE cron_jobs SET record = ${moved('record')} WHERE instr(record, :root)`,
  `UPDATE artifacts SET record = ${moved('record')} WHERE instr(record, :root)`,
  // Where a compact content exists, the full one may be huge, so it is only read when its paths matter.
  `UPDATE messages SET compact_content = ${moved('compact_content')}, content = ${moved('content')}
   WHERE instr(coalesce(compact_content, content), :root)`,
];

/**
 * On another machine, for another user or in a copy our folders have other paths, and each chat would look for its files
 * at the old ones. So the places where the data folder has been are noted, the present one last.
 */
export function followMove(database: Database, { data, work }: Pick<Folders, 'data' | 'work'>): void {
  const { sql } = database;
  const here = resolveLinks(data);
  const noted = sql<{ place: string }>(
    `SELECT value AS place FROM settings, json_each(value_json) WHERE scope = 'system' AND settings.key = 'data_folders'`,
  );
  const places = noted.all().map(({ place }) => place);
  const former = places.at(-1);
  try {
    if (former !== undefined && former !== here) followFolder(database, former, data);
    const roots = findFormerWorkFolders(database, work);
    for (const root of roots) followFolder(database, root, work);
    const others = [...places, ...roots].filter((place) => place !== here);
    for (const place of others) followProjects(database, place, here);
    if (former === here && roots.length === 0) return;
    sql(`REPLACE INTO settings VALUES ('system', 'data_folders', ?)`).run(JSON.stringify([...others, here]));
  } catch (error) {
    // On a full disk, say. Without a start, nobody could do anything about it.
    console.error('[database] The old paths stay until the next start:', error);
  }
}

/** Workspaces have names of their own, so finding them here proves the move. */
function findFormerWorkFolders({ sql }: Database, workFolder: string): string[] {
  const home = join(resolveLinks(workFolder), 'conversations');
  const elsewhere = sql<{ path: string }>(
    `SELECT path FROM project_folders
     WHERE role = 'workspace' AND instr(path, ?) != 1 AND path LIKE '%_conversations_temp-%'`,
  ).all(home + sep);
  if (elsewhere.length === 0 || !existsSync(home)) return [];

  const names = new Set(readdirSync(home));
  const isTaken = (path: string) =>
    sql(`SELECT 1 FROM project_folders WHERE role = 'workspace' AND path = ?`).get(path) !== undefined;
  const isHere = ({ path }: { path: string }) => names.has(basename(path)) && !isTaken(join(home, basename(path)));
  const groups = [...Map.groupBy(elsewhere, ({ path }) => dirname(dirname(path)))];
  // Looked for here first: whoever asks a network drive that has gone may wait for ever. A folder that was merely replaced
  // by another choice is still used where it is, but not the original of a copy, which somebody may delete.
  return groups.flatMap(([root, known]) =>
    known.every(isHere) || (known.some(isHere) && !existsSync(join(root, 'conversations'))) ? root : [],
  );
}

/** `folder` may be a link, and `root` is the real path that it led to. */
function followFolder({ sql, transaction }: Database, root: string, folder: string): void {
  const here = resolveLinks(folder);
  console.info(`[database] What was in ${root} is now in ${here}`);
  const [formerHome, home] = cutCommonEnd(root, here);
  // A Mac reaches the folder by a link in the person's home, by which pictures and uploads are named.
  const formerName = folder.startsWith(home + sep) ? formerHome + folder.slice(home.length) : root;
  const moves = new Map([
    [formerName, folder],
    [root, here],
  ]);
  transaction(() => {
    for (const [from, to] of moves) {
      for (const statement of PLAIN_PATHS) sql(statement).run(nameMove(from, to));
      for (const statement of PATHS_IN_JSON) sql(statement).run(nameMove(from, to, toJsonText));
    }
  });
}

/** The person's own folders are followed only once they are gone from the former home, and lie at the same place here. */
function followProjects({ sql, transaction }: Database, root: string, here: string): void {
  const [formerHome, home] = cutCommonEnd(root, here);
  const known = sql<{ path: string }>('SELECT DISTINCT path FROM project_folders WHERE instr(path, ?) = 1');
  for (const { path } of known.all(formerHome + sep)) {
    const present = home + path.slice(formerHome.length);
    if (!existsSync(present) || existsSync(path)) continue;
    transaction(() => {
      const { changes } = sql('UPDATE OR IGNORE project_folders SET path = ? WHERE path = ?').run(present, path);
      // The person has opened the folder as a new project meanwhile.
      if (changes === 0) return;
      sql('UPDATE teams SET workspace = ? WHERE workspace = ?').run(present, path);
      for (const statement of PATHS_IN_JSON) sql(statement).run(nameProjectMove(path, present));
    });
  }
}

function cutCommonEnd(one: string, other: string): [string, string] {
  const isSame = basename(one) !== '' && basename(one) === basename(other);
  return isSame ? cutCommonEnd(dirname(one), dirname(other)) : [one, other];
}

const resolveLinks = (path: string) => (existsSync(path) ? realpathSync(path) : path);

function moved(column: string): string {
  return FOLDERS.reduce((text, _, index) => `replace(${text}, :from${index}, :to${index})`, column);
}

function nameMove(from: string, to: string, spell = (path: string) => path): Record<string, string> {
  const names = FOLDERS.flatMap((folder, index) => {
    // Pictures and versions lie in the data folder, which stays when only a chosen work folder has moved.
    const [top = folder] = folder.split(sep);
    const hasStayed = existsSync(join(from, top)) && !existsSync(join(to, top));
    return [
      [`from${index}`, spell(join(from, folder))],
      [`to${index}`, spell(join(hasStayed ? from : to, folder))],
    ];
  });
  return { root: spell(from + sep), ...Object.fromEntries(names) };
}

/** The folder itself, and what lies in it. */
function nameProjectMove(from: string, to: string): Record<string, string> {
  const ends = ['"', toJsonText(sep)];
  const names = FOLDERS.flatMap((_, index) =>
    Object.entries({ from, to }).map(([name, path]) => [
      name + index,
      ends[index] === undefined ? '' : toJsonText(path) + ends[index],
    ]),
  );
  return { root: toJsonText(from), ...Object.fromEntries(names) };
}

const toJsonText = (path: string) => JSON.stringify(path).slice(1, -1);
