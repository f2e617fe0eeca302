import { constants } from 'node:fs';
import { join, parse, posix } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { crc32 } from 'node:zlib';
import { type Entry, openPromise, type ZipFile } from 'yauzl';
import { isPortableName } from '../../../../common/portable-name.ts';
import { errorMessage } from '../../../../common/values.ts';
import { SkillFault } from '../fault.ts';
import { SKILL_FILE } from '../skill-file.ts';
import { isClutter, MAX_SKILL_DEPTH, mayHoldSkills, type Source, type SourceFile } from './source.ts';

const MAX_ENTRIES = 100_000;
/** How much larger than the archive all its files may be. Each skill has a limit of its own, but there may be many. */
const MAX_GROWTH_BYTES = 256 * 1024 * 1024;

/** The library refuses names that lead out of the archive, and stops an entry that grows beyond its stated size. */
export async function openZip(path: string): Promise<Source> {
  const zip = await openPromise(path, { autoClose: false }).catch(refuseZip);
  try {
    if (zip.entryCount > MAX_ENTRIES) throw new Error('It has too many entries');
    const files = (await Array.fromAsync(zip.eachEntry()))
      .filter(({ fileName }) => !fileName.endsWith('/'))
      .map((entry) => describeEntry(zip, entry))
      .filter((file) => !file.path.split('/').some(isClutter));
    const unpackedBytes = files.reduce((sum, { size }) => sum + size, 0);
    if (unpackedBytes > zip.fileSize + MAX_GROWTH_BYTES) throw new Error('It grows too large');
    const candidates = Array.from(groupBySkill(files), ([prefix, own]) => ({
      name: posix.basename(prefix) || parse(path).name,
      path: join(path, prefix.slice(0, -1)),
      listFiles: () => own.map((file) => below(prefix, file)),
    }));
    return { candidates, [Symbol.dispose]: () => zip.close() };
  } catch (error) {
    zip.close();
    return refuseZip(error);
  }
}

/** By the skill's folder, which ends in a slash; the archive's top is the empty text. A skill inside another belongs to it. */
function groupBySkill(files: readonly SourceFile[]): Map<string, SourceFile[]> {
  const prefixes = new Set(files.flatMap(({ path }) => (isSkillFile(path) ? path.slice(0, -SKILL_FILE.length) : [])));
  const skills = new Map<string, SourceFile[]>();
  for (const file of files) {
    const prefix = listFolders(file.path).find((folder) => prefixes.has(folder));
    if (prefix === undefined) continue;
    const own = skills.get(prefix) ?? [];
    skills.set(prefix, own);
    own.push(file);
  }
  return skills;
}

function isSkillFile(path: string): boolean {
  const folders = path.split('/');
  return folders.pop() === SKILL_FILE && folders.length <= MAX_SKILL_DEPTH && folders.every(mayHoldSkills);
}

/** "a/b/c.txt" lies in "", "a/" and "a/b/". A skill's folder is never deeper than the limit. */
function listFolders(path: string): string[] {
  const folders = path.split('/').slice(0, -1).slice(0, MAX_SKILL_DEPTH);
  return ['', ...folders.map((_, index) => `${folders.slice(0, index + 1).join('/')}/`)];
}

function below(prefix: string, file: SourceFile): SourceFile {
  const path = file.path.slice(prefix.length);
  // On Windows such a name means a device, or a hidden part of another file.
  if (process.platform === 'win32' && !path.split('/').every(isPortableName)) refuseZip(`${path} is no file name`);
  return { ...file, path };
}

function describeEntry(zip: ZipFile, entry: Entry): SourceFile {
  const mode = entry.externalFileAttributes >>> 16;

  async function read(): Promise<Buffer> {
    const bytes = await buffer(await zip.openReadStreamPromise(entry));
    if (crc32(bytes) !== entry.crc32) throw new Error(`${entry.fileName} is damaged`);
    return bytes;
  }

  return {
    path: posix.normalize(entry.fileName),
    isLink: (mode & constants.S_IFMT) === constants.S_IFLNK,
    isExecutable: (mode & 0o100) !== 0,
    size: entry.uncompressedSize,
    read: () => read().catch(refuseZip),
  };
}

function refuseZip(cause: unknown): never {
  throw new SkillFault('SKILL_IMPORT_INVALID_ZIP', `The archive cannot be unpacked: ${errorMessage(cause)}`);
}
