/*
 * Shows skills from the registries and installs them through the import it is given. An install
 * reads the manifest, settles the name, downloads the files into a staging folder and hands that
 * folder over; the import sees nothing before all files have arrived and passed their checks. The
 * staging folder is removed on success and on failure alike. The installing flag is shared by the
 * calls on one service, which refuses a second install while one is running.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { getImportedNames, type SkillImportResult } from '../../../common/records/skill.ts';
import type {
  MarketFile,
  MarketIdentity,
  MarketInstallRequest,
  MarketSkillDetail,
} from '../../../common/records/skill-market.ts';
import { logFailure } from '../../base/log/failures.ts';
import { MarketError } from './error.ts';
import { withFrontMatter } from './front-matter.ts';
import { createRegistryClient } from './registry.ts';
import { SKILL_FILE } from './schemas.ts';
import type { MarketSettings } from './settings.ts';

export { marketResult } from './error.ts';
export { readMarketSettings } from './settings.ts';

interface MarketParts {
  settings: MarketSettings;
  listInstalled(): Promise<readonly { name: string }[]>;
  /** Copies the folder before it resolves. */
  importSkill(folder: string): Promise<SkillImportResult>;
}

export type MarketService = ReturnType<typeof createMarketService>;

export function createMarketService({ settings, listInstalled, importSkill }: MarketParts) {
  const registry = createRegistryClient(settings);
  let isInstalling = false;

  async function detail(identity: MarketIdentity): Promise<MarketSkillDetail> {
    const { skill, files, readFile } = await registry.manifest(identity);
    return { ...skill, files, content: String(await readFile(findSkillFile(files))) };
  }

  /** Answers the names of the installed skills. */
  async function install(request: MarketInstallRequest): Promise<string[]> {
    // Nothing is awaited between this check and the assignment, so two calls cannot both get past
    // it.
    if (isInstalling) throw new MarketError('busy');
    isInstalling = true;
    try {
      return await installVersion(request);
    } finally {
      isInstalling = false;
    }
  }

  async function installVersion(request: MarketInstallRequest): Promise<string[]> {
    const { skill, files, readFile } = await registry.manifest(request);
    // The manifest describes the registry's current version. If that is not the one requested, the
    // install stops before any file is read.
    if (request.version !== skill.version) throw new MarketError('invalid');
    // The name is known after one download, so a conflict is found before the other files are
    // fetched or anything is written.
    const { name, bytes } = withFrontMatter(await readFile(findSkillFile(files)), skill);
    await requireFreeName(name);

    const staging = await mkdtemp(join(tmpdir(), 'kestui-market-'));
    try {
      const folder = join(staging, skill.slug);
      for (const file of files) {
        // These bytes may have been given front matter; reading the file again would lose it.
        const content = file.path === SKILL_FILE ? bytes : await readFile(file);
        await mkdir(dirname(join(folder, file.path)), { recursive: true });
        // The wx flag makes the write fail if the path exists, so no file can replace another.
        await writeFile(join(folder, file.path), content, { flag: 'wx' });
      }
      // The import would overwrite a skill that has come during the downloads.
      await requireFreeName(name);
      const result = await importSkill(folder);
      const names = getImportedNames(result);
      // A partly failed import counts as a failure, and so does one that names no skill.
      if (result.failed?.length || names.length === 0) throw new MarketError('install');
      return names;
    } finally {
      // Deleting is possible here because the import has copied the folder by the time it
      // resolves. A failed removal is only logged, so that it does not replace the result or the
      // first error.
      await rm(staging, { recursive: true, force: true }).catch(logFailure('[SkillMarket] A staging folder is left:'));
    }
  }

  async function requireFreeName(name: string): Promise<void> {
    // Case is ignored, so pdf conflicts with an installed PDF.
    const key = name.trim().toLowerCase();
    if ((await listInstalled()).some((skill) => skill.name.toLowerCase() === key)) throw new MarketError('conflict');
  }

  return { list: registry.list, detail, install };
}

function findSkillFile(files: readonly MarketFile[]): MarketFile {
  const file = files.find(({ path }) => path === SKILL_FILE);
  if (!file) throw new MarketError('invalid');
  return file;
}
