import { accessSync, existsSync, mkdirSync } from 'node:fs';
import { access, constants, mkdir, rm } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';
import { isRecord } from '../../../common/values.ts';
import { copyDirectoryRecursively, ensureDirectory } from '../files/directories.ts';
import { startMilestones } from '../log/milestones.ts';
import { getConfigPath, getDataPath, getTempPath, resolveCliSafePath } from '../platform/folders.ts';
import { getPlatformServices } from '../platform/services.ts';
import { conversationHistoryProxy } from './history.ts';
import { JsonFileBuilder, whenStoresWritten } from './json-store.ts';
import { migrateLegacyData } from './legacy-data.ts';
import { STORAGE_PATH } from './paths.ts';

const DIR_CONFIG_KEY = 'kestui.dir';

export type HostStorage = ReturnType<typeof openStorage>;

interface StorageSteps {
  startLog?(folder: string): void;
  /** Answers how it went, in the words of the start's log. */
  upgradeOldDatabase?(): Promise<string>;
}

/**
 * Prepares the host's folders and opens its stores. No store exists before old data had its chance to move in.
 * `startLog` is called as soon as the log folder is known, so that what fails in `upgradeOldDatabase` is on record.
 */
export async function initStorage({ startLog, upgradeOldDatabase }: StorageSteps = {}): Promise<HostStorage> {
  const mark = startMilestones('[Orvel Rure:init]');
  mark('start');
  await migrateLegacyData(getTempPath(), getConfigPath());
  mark('1. migrateLegacyData');

  ensureDirectory(getConfigPath());
  ensureDirectory(getDataPath());
  const storage = openStorage();
  startLog?.(storage.getSystemDir().logDir);
  mark('3. storage interceptors');
  mark('4. MCP config initialization skipped');

  try {
    await ensureAssistantDirs(storage);
    mark('5. ensureAssistantDirs');
  } catch (error) {
    console.error('[Orvel Rure] Failed to ensure assistant dirs:', error);
  }
  cleanupLegacyBuiltinSkillsDir(storage.getSystemDir().cacheDir);
  mark('5b. legacyBuiltinSkillsCleanup');
  mark(`6. legacyDbMigrations ${(await upgradeOldDatabase?.()) ?? 'skipped'}`);
  mark('done');
  return storage;
}

function openStorage() {
  const ProcessEnv = JsonFileBuilder(join(getConfigPath(), STORAGE_PATH.env));
  // Read once: folders that the user picks take effect at the next start.
  const dirConfig = ProcessEnv.getSync(DIR_CONFIG_KEY);
  const cacheDir = usableFolder(dirConfig, 'cacheDir') ?? getConfigPath();
  const rezuDir = usableFolder(dirConfig, 'rezuDir') ?? getDataPath();
  const logDir = usableFolder(dirConfig, 'logDir') ?? getPlatformServices().paths.getLogsDir();
  const inCache = (name: string) => join(cacheDir, name);

  async function updateSystemDir(picked: { cacheDir: string; rezuDir: string; logDir?: string }): Promise<void> {
    const relative = [picked.cacheDir, picked.rezuDir, picked.logDir || logDir].find((path) => !isAbsolute(path));
    if (relative !== undefined) throw new Error(`Not a full path: "${relative}"`);
    const next = {
      cacheDir: resolveCliSafePath(picked.cacheDir, getConfigPath()),
      rezuDir: resolveCliSafePath(picked.rezuDir, getDataPath()),
      logDir: picked.logDir ? resolveCliSafePath(picked.logDir, logDir) : logDir,
    };
    // The backend cannot start on a folder it may not write to, and the settings would then be out of reach.
    for (const folder of [next.rezuDir, next.logDir]) {
      await mkdir(folder, { recursive: true });
      await access(folder, constants.W_OK);
    }
    if (resolveCliSafePath(next.cacheDir, cacheDir) !== cacheDir) {
      await whenStoresWritten();
      await copyDirectoryRecursively(cacheDir, next.cacheDir);
    }
    await ProcessEnv.set(DIR_CONFIG_KEY, next);
  }

  return {
    ProcessEnv,
    ProcessConfig: JsonFileBuilder(inCache(STORAGE_PATH.config)),
    ProcessChat: JsonFileBuilder(inCache(STORAGE_PATH.chat)),
    ProcessChatMessage: conversationHistoryProxy(JsonFileBuilder(inCache(STORAGE_PATH.chatMessage)), cacheDir),
    getSystemDir: () => ({ cacheDir, rezuDir, logDir, platform: process.platform, arch: process.arch }),
    updateSystemDir,
    getAssistantsDir: () => inCache(STORAGE_PATH.assistants),
    getSkillsDir: () => inCache(STORAGE_PATH.skills),
    getCronSkillsDir: () => inCache(STORAGE_PATH.cronSkills),
  };
}

function chosenFolder(dirConfig: unknown, name: string): string | undefined {
  const value = isRecord(dirConfig) ? dirConfig[name] : undefined;
  // A relative path would be another folder with each working folder.
  return typeof value === 'string' && isAbsolute(value) ? value : undefined;
}

/** A folder on a drive that is gone would keep the application from starting, and with it the settings that name it. */
function usableFolder(dirConfig: unknown, name: string): string | undefined {
  const chosen = chosenFolder(dirConfig, name);
  if (!chosen) return undefined;
  const folder = findInHome(chosen, chosenFolder(dirConfig, 'cacheDir')) ?? chosen;
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
    return folder;
  } catch (error) {
    console.warn(`[Orvel Rure] The usual folder stands in for ${folder}:`, error);
    return undefined;
  }
}

/**
 * In a home that has another name now, or was copied, a chosen folder lies at the same place. The former home is known by
 * its config folder, which is kept with each choice.
 */
function findInHome(folder: string, formerConfig = ''): string | undefined {
  const home = getPlatformServices().paths.getHomeDir();
  const config = sep + relative(home, getConfigPath());
  const formerHome = formerConfig.endsWith(config) ? formerConfig.slice(0, -config.length) : undefined;
  if (formerHome === undefined || !folder.startsWith(formerHome + sep)) return undefined;
  const present = home + folder.slice(formerHome.length);
  return existsSync(present) ? present : undefined;
}

async function ensureAssistantDirs(storage: HostStorage): Promise<void> {
  for (const directory of [storage.getSkillsDir(), storage.getCronSkillsDir(), storage.getAssistantsDir()]) {
    await mkdir(directory, { recursive: true });
  }
}

function cleanupLegacyBuiltinSkillsDir(cacheDir: string): void {
  const directory = join(cacheDir, STORAGE_PATH.legacyBuiltinSkills);
  if (!existsSync(directory)) return;
  rm(directory, { recursive: true }).then(
    () => console.info('[Orvel Rure] Cleaned up legacy builtin-skills cache'),
    () => {
      // Nothing reads the folder any more; the next start tries again.
    },
  );
}
