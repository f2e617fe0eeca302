import { hash } from 'node:crypto';
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf, parseJson } from '../../../../common/values.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { isOfRepository } from './of-repository.ts';

const SETTINGS = '.claude/settings.local.json';
const SKILLS = '.claude/skills';

export interface Folder {
  path: string;
  /** Given for a folder that we made for a conversation. */
  ownProjectId?: string;
  /** When Claude's first chat there was made. */
  findFirstUse(): number | undefined;
}

export type StandIns = ReturnType<typeof createStandIns>;

/**
 * Folders in which Claude looks for settings, in place of one that the person has not trusted, and in which it notes
 * what it was always allowed there. In the folder itself anybody could write these notes, and beside them commands, which
 * Claude runs at once, also when they come while it works.
 */
export function createStandIns(dataFolder: string) {
  const home = join(dataFolder, 'claude-folders');
  const firstStart = join(home, 'first-start');
  mkdirSync(home, { recursive: true });
  writeFileSync(firstStart, '', { flag: 'a' });
  const nameOf = (key: string) => join(home, hash('sha256', key).slice(0, 16));

  /** What was allowed in a folder goes with it: the next one at its path may be somebody else's, and even have its inode. */
  async function locate({ path, ownProjectId }: Folder): Promise<string> {
    if (ownProjectId) return nameOf(ownProjectId);
    const { birthtimeNs } = await askDrive(path, () => stat(path, { bigint: true }));
    return nameOf(`${path}\0${birthtimeNs}`);
  }

  /**
   * What was allowed before there were stand-ins lies in the folder itself, and counted until then. What lay there before
   * Claude, or came with the repository, was allowed by its author, and not by the person.
   */
  async function readFormer({ path, findFirstUse }: Folder): Promise<unknown> {
    const file = join(path, SETTINGS);
    const found = await askDrive(path, () => stat(file)).catch(() => undefined);
    const firstUse = findFirstUse();
    const isFormer = found && firstUse && found.ctimeMs > firstUse && found.ctimeMs < (await stat(firstStart)).mtimeMs;
    return isFormer && !(await isOfRepository(path, SETTINGS)) ? readPermissions(file) : undefined;
  }

  return {
    async provide(folder: Folder): Promise<string> {
      const standIn = await locate(folder);
      const permissions = existsSync(standIn) ? undefined : await readFormer(folder);
      if (existsSync(standIn)) return standIn;
      mkdirSync(join(standIn, '.claude'), { recursive: true });
      replaceFile(join(standIn, SETTINGS), JSON.stringify({ permissions }));
      // Nobody but its agent fills such a folder, and a skill runs nothing unasked.
      if (folder.ownProjectId) symlinkSync(join(folder.path, SKILLS), join(standIn, SKILLS), 'junction');
      return standIn;
    },

    /** What was allowed before the person trusted the folder, so that it holds on. */
    readPermissions: async (folder: Folder) => readPermissions(join(await locate(folder), SETTINGS)),

    forget: (projectId: string) => rm(nameOf(projectId), { recursive: true, force: true }),
  };
}

async function readPermissions(file: string): Promise<unknown> {
  return fieldsOf(parseJson(await readFile(file, 'utf8').catch(() => ''))).permissions;
}
