import { hash } from 'node:crypto';
import { constants, cpSync, existsSync, lstatSync, realpathSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { SkillImportResult, SkillInfo } from '../../../common/records/skill.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { createSkillReader, type Skill } from './reader.ts';
import { createShelf, removeFolder } from './shelf.ts';
import { createImportHistory } from './store.ts';

export type { Skill } from './reader.ts';

const BUILTIN_FOLDER = join(import.meta.dirname, 'builtin');
// Without a filter, `cpSync` ends the whole process at a folder or a link's target that it may not look at.
const COPYING = { recursive: true, mode: constants.COPYFILE_FICLONE, filter: () => true };

interface SkillChoice {
  /** Names of the optional skills that are switched on; unknown ones are passed over. */
  enabled?: readonly string[];
  /** Names of the auto-injected built-in skills that are switched off. */
  disabledBuiltin?: readonly string[];
}

export type SkillService = ReturnType<typeof createSkillService>;

/** Where the user's own skills are, one folder each. */
export function customSkillsFolder(dataDir: string): string {
  return join(dataDir, 'skills');
}

export function createSkillService(database: Database, dataDir: string, builtinFolder = BUILTIN_FOLDER) {
  const folder = customSkillsFolder(dataDir);
  const history = createImportHistory(database);
  const shelf = createShelf(folder, join(dataDir, 'skills-in-progress'));
  const readers = [createSkillReader(builtinFolder, 'builtin'), createSkillReader(folder, 'custom')];
  const enqueue = createSerialQueue();
  let recovery: Promise<void> | undefined;

  async function readAll(): Promise<Skill[]> {
    recovery ??= shelf.recover().catch((error: unknown) => console.error('[skills] Could not tidy up:', error));
    await recovery;
    const found = await Promise.all(readers.map((read) => read()));
    // The user's own skill takes the place of a built-in one of the same name.
    const byName = new Map(found.flat().map((skill) => [skill.name, skill]));
    return [...byName.values()].sort((a, b) => a.name.localeCompare(b.name));
  }

  // Ids can be chosen by the caller, so they are no names for folders.
  const copiesOf = (conversationId: string) =>
    join(dataDir, 'conversation-skills', hash('sha256', conversationId).slice(0, 16));
  const readCopies = (conversationId: string) => createSkillReader(copiesOf(conversationId), 'custom')();

  /** In the order of the names, the conversation's own copy before the installed skill. Unknown ones are passed over. */
  async function findAll(conversationId: string, names: readonly string[]): Promise<Skill[]> {
    if (names.length === 0) return [];
    const all = (await Promise.all([readCopies(conversationId), readAll()])).flat();
    return names.flatMap((name) => all.find((skill) => skill.name === name) ?? []);
  }

  /** Gives a conversation its own copies of the user's skills, which then outlast their deletion or replacement. */
  async function keepCopies(conversationId: string, names: readonly string[]): Promise<void> {
    if (names.length === 0) return;
    await enqueue(async () => {
      for (const skill of await findAll(conversationId, names)) {
        const copy = join(copiesOf(conversationId), basename(skill.folder));
        if (skill.source === 'builtin' || existsSync(copy)) continue;
        // Users link their skills here; a copy of the link would keep nothing.
        // `cp` takes many seconds for thousands of files, but `cpSync` holds up everybody while a linked drive is slow.
        const copyFolder = lstatSync(skill.folder).isSymbolicLink() ? cp : cpSync;
        await shelf.put(copy, async (fresh) => copyFolder(realpathSync(skill.folder), fresh, COPYING));
      }
    });
  }

  return {
    findAll,
    keepCopies,

    /** Where the files lie of all skills that the user may choose in the conversation, now or later. Some are links. */
    async listFolders(conversationId: string): Promise<string[]> {
      const installed = (await readAll()).flatMap((skill) => [skill.folder, realpathSync(skill.folder)]);
      return [...new Set([copiesOf(conversationId), ...installed])];
    },

    list: async () => (await readAll()).map(describeSkill),
    listImports: history.list,
    isSkillFolder: async (path: string) => (await readAll()).some((skill) => skill.folder === path),

    /** What a session gets: the auto-injected skills that are not switched off, and the enabled ones. */
    forSession: async ({ enabled = [], disabledBuiltin = [] }: SkillChoice) =>
      (await readAll()).filter(
        ({ name, is_auto_inject }) => enabled.includes(name) || (is_auto_inject && !disabledBuiltin.includes(name)),
      ),

    async importFrom(path: string): Promise<SkillImportResult> {
      const { importSkills } = await import('./import/import.ts');
      return enqueue(async () => importSkills(path, { folder, shelf, installed: await readAll(), note: history.add }));
    },

    async remove(name: string): Promise<void> {
      const skill = (await readAll()).find((other) => other.name === name);
      if (!skill) throw new ApiError('NOT_FOUND', 'There is no such skill');
      if (skill.source !== 'custom') throw new ApiError('FORBIDDEN', 'Only your own skills can be deleted');
      await enqueue(async () => (existsSync(skill.folder) ? shelf.remove(skill.folder) : undefined));
    },

    /** For a fork or a clone. */
    inheritCopies(originalId: string, conversationId: string): void {
      if (existsSync(copiesOf(originalId))) cpSync(copiesOf(originalId), copiesOf(conversationId), COPYING);
    },
    dropCopies: (conversationId: string) => removeFolder(copiesOf(conversationId)),
  };
}

export function describeSkill({ folder: _folder, text: _text, ...info }: Skill): SkillInfo {
  return info;
}
