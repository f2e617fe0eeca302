/*
 * Lists and reads the files of a skill, through the host in a desktop window and through the
 * backend elsewhere. On the backend path a skill's location is first reduced to its root folder,
 * and the answered entries are then turned into a sorted tree of `SkillFileNode`.
 */
import { bridge } from '../bridge/bridge.ts';
import type { BridgeProvider } from '../bridge/endpoints.ts';
import { getHostApi } from '../host-interface.ts';
import { type DirectoryEntry, files } from './files.ts';
import { normalizeSlashes, stripLeadingSlash, stripTrailingSlash } from './slashes.ts';

export interface SkillFileNode {
  name: string;
  /** Slash-separated, from the skill's folder. */
  relativePath: string;
  type: 'file' | 'directory';
  children?: SkillFileNode[];
}

export const listSkillFiles = hostOrBackend('skills.files.list', async (request: { skill_location: string }) => {
  const root = resolveWebSkillRoot(request.skill_location);
  return fromBackendSkillFileNodes(await files.getFilesByDir.invoke({ dir: root, root }));
});

export const readSkillFile = hostOrBackend('skills.files.read', readSkillFileFromBackend);

async function readSkillFileFromBackend(request: { skill_location: string; relative_path: string }) {
  const root = resolveWebSkillRoot(request.skill_location);
  // A root of `/` is stripped to nothing here, so the joined path starts with one slash, not two.
  const path = `${stripTrailingSlash(root)}/${stripLeadingSlash(normalizeSlashes(request.relative_path))}`;
  const text = await files.readFile.invoke({ path, workspace: root });
  // An empty file passes, since its text is still a string.
  if (typeof text !== 'string') throw new Error('Skill file could not be read');
  return text;
}

export function fromBackendSkillFileNodes(entries: DirectoryEntry[], parentPath = ''): SkillFileNode[] {
  // `map` makes a new array, so the sort leaves the caller's entries in their order.
  return entries.map((entry) => toNode(entry, parentPath)).sort(compareSkillFileNodes);
}

/** SKILL.md first, then folders, then by name. */
export function compareSkillFileNodes(a: SkillFileNode, b: SkillFileNode): number {
  return rank(a) - rank(b) || a.name.localeCompare(b.name, undefined, { sensitivity: 'base' });
}

function rank({ relativePath, type }: SkillFileNode): number {
  // Compares the whole relative path, so only the top-level file comes first; `docs/SKILL.md`
  // ranks as an ordinary file.
  if (relativePath.toLowerCase() === 'skill.md') return 0;
  return type === 'directory' ? 1 : 2;
}

function toNode({ name, children, ...entry }: DirectoryEntry, parentPath: string): SkillFileNode {
  // Without a given path it is built from the parent: `docs` and `a.md` give `docs/a.md`. At the
  // top the empty parent is filtered out, so no slash leads.
  const given = entry.relative_path ?? entry.relativePath ?? [parentPath, name].filter(Boolean).join('/');
  const relativePath = stripLeadingSlash(normalizeSlashes(given).replace(/^\.\//, ''));
  // A directory flag decides first, and the file flag counts only without one. With no flag at all
  // the entry is a file.
  const isDirectory = entry.is_dir ?? entry.isDir ?? (entry.is_file ?? entry.isFile) === false;
  if (!isDirectory) return { name, relativePath, type: 'file' };
  return { name, relativePath, type: 'directory', children: fromBackendSkillFileNodes(children ?? [], relativePath) };
}

function resolveWebSkillRoot(location: string): string {
  // `C:\skills\pdf\SKILL.md` becomes `C:/skills/pdf`, and a folder is kept as it is. A bare
  // `SKILL.md` leaves nothing, so `/` stands in.
  return stripTrailingSlash(normalizeSlashes(location)).replace(/(^|\/)skill\.md$/i, '') || '/';
}

/** A desktop window asks the host; everyone else asks the backend. */
function hostOrBackend<Result, Params>(
  name: string,
  askBackend: (params: Params) => Promise<Result>,
): BridgeProvider<Result, Params> {
  const host = bridge.buildProvider<Result, Params>(name);
  // The host is looked for at each call, not when the module loads.
  return { provider: host.provider, invoke: (params) => (getHostApi() ? host.invoke(params) : askBackend(params)) };
}
