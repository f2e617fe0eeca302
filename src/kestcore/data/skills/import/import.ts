/*
 * Brings skills from a folder, a SKILL.md or a zip archive into the user's skills folder. The
 * source is opened first and lists its candidates; each is then inspected, checked against the
 * names in use and written through the shelf, one after the other. Outcomes go to the history
 * through `destination.note`, successes and failures alike. The checks rely on `installed`, a list
 * taken before the import began, so callers must not let two imports run at once.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import type { SkillImportFailure, SkillImportRecord, SkillImportResult } from '../../../../common/records/skill.ts';
import { errorMessage } from '../../../../common/values.ts';
import { SkillFault } from '../fault.ts';
import type { Skill } from '../reader.ts';
import type { Shelf } from '../shelf.ts';
import { SKILL_FILE } from '../skill-file.ts';
import { openFolder } from './folder-source.ts';
import { inspectSkill } from './inspect.ts';
import type { Candidate, Source, SourceFile } from './source.ts';

const MAX_SKILLS = 1_000;

interface Destination {
  folder: string;
  shelf: Shelf;
  installed: readonly Skill[];
  note(record: SkillImportRecord): void;
}

type Place = Pick<Candidate, 'name' | 'path'>;

/** Copies the skills at `path`. A bad skill fails alone; a source without any skill fails the call. */
export async function importSkills(path: string, destination: Destination): Promise<SkillImportResult> {
  const operation = { operation_id: randomUUID(), source_label: basename(path) || path };

  function note(place: Place, outcome: Pick<SkillImportRecord, 'status' | 'skill_name' | 'error_code'>): void {
    const source = { source_name: place.name, source_path: place.path };
    destination.note({ id: randomUUID(), ...operation, ...source, ...outcome, created_at: Date.now() });
  }

  // Anything that is not a `SkillFault`, such as a disk error, becomes `SKILL_IMPORT_FAILED` with
  // its message kept. The fault is returned, so that the caller decides whether it ends the call
  // or only joins the list.
  function noteFailure(place: Place, error: unknown): SkillFault {
    const fault = error instanceof SkillFault ? error : new SkillFault('SKILL_IMPORT_FAILED', errorMessage(error));
    console.warn(`[skills] ${place.path} was not imported: ${fault.message}`);
    note(place, { status: 'failed', error_code: fault.code, ...fault.details });
    return fault;
  }

  // `using` closes the source however the function ends. It must stay open through the loop,
  // because the files of an archive are read only while they are installed.
  using source = await openSource(path).catch((error: unknown) => {
    throw noteFailure({ name: operation.source_label, path }, error);
  });
  const skill_names: string[] = [];
  const failed: SkillImportFailure[] = [];
  for (const candidate of source.candidates) {
    try {
      const { name, files } = await inspectSkill(candidate);
      // `installed` does not know what this loop has added, so without this check a second
      // "Report" in the source would overwrite the first. Names are added only after a successful
      // install, so a failed skill does not block a later one.
      if (skill_names.some((other) => isSameName(other, name))) throw nameTaken(name);
      note(candidate, { status: await install(name, files, destination), skill_name: name });
      skill_names.push(name);
    } catch (error) {
      const { code, details } = noteFailure(candidate, error);
      failed.push({ source_name: candidate.name, code, ...details });
    }
  }
  return { skill_names, failed };
}

async function openSource(path: string): Promise<Source> {
  const source = await openByKind(path);
  const count = source.candidates.length;
  if (count > 0 && count <= MAX_SKILLS) return source;
  // The caller's `using` does not hold the source yet, so it has to be closed here before the
  // throw.
  source[Symbol.dispose]();
  throw count === 0
    ? new SkillFault('SKILL_IMPORT_NO_SKILL_FOUND', `There is no ${SKILL_FILE} in ${path}`)
    : new SkillFault('SKILL_IMPORT_INVALID_SOURCE', `${path} holds more than ${MAX_SKILLS} skills`);
}

async function openByKind(path: string): Promise<Source> {
  // Whatever keeps us from it, the user has to choose another.
  const found = isAbsolute(path) ? await stat(path).catch(() => undefined) : undefined;
  if (found?.isDirectory()) return openFolder(path);
  if (found?.isFile() && basename(path) === SKILL_FILE) return openFolder(dirname(path));
  if (found?.isFile() && extname(path).toLowerCase() === '.zip') return (await import('./zip-source.ts')).openZip(path);
  throw new SkillFault('SKILL_IMPORT_INVALID_SOURCE', `${path} is no folder, ${SKILL_FILE} or zip archive`);
}

async function install(name: string, files: readonly SourceFile[], { folder, shelf, installed }: Destination) {
  // Only a custom skill with exactly this name is replaced. With "report" installed, importing
  // "Report" is refused as taken.
  const former = installed.find((skill) => skill.name === name && skill.source === 'custom');
  // Letter case is ignored, as the file systems of macOS and Windows ignore it.
  const isInTheWay = (skill: Skill) => isSameName(skill.name, name) || isSameName(basename(skill.folder), name);
  if (installed.some((skill) => skill !== former && isInTheWay(skill))) throw nameTaken(name);

  // A skill may lie in a folder with another name. If "report" lies in "old", the new one goes to
  // "report" and "old" is removed afterwards, so a failed write leaves the former skill untouched.
  const hasPlace = former !== undefined && isSameName(basename(former.folder), name);
  await shelf.put(hasPlace ? former.folder : join(folder, name), async (fresh) => {
    for (const { path, read, isExecutable } of files) {
      await mkdir(dirname(join(fresh, path)), { recursive: true });
      // With `wx`, two entries that end up at the same path fail the skill instead of one silently
      // replacing the other.
      await writeFile(join(fresh, path), await read(), { flag: 'wx', mode: isExecutable ? 0o777 : 0o666 });
    }
  });
  if (former && !hasPlace) await shelf.remove(former.folder);
  return former ? 'overwritten' : 'imported';
}

function isSameName(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}

function nameTaken(name: string): SkillFault {
  return new SkillFault('SKILL_IMPORT_NAME_TAKEN', `Another skill has the name "${name}"`);
}
