export interface SourceFile {
  /** Slash-separated, from the skill's folder. */
  path: string;
  isLink: boolean;
  isExecutable: boolean;
  size: number;
  read(): Promise<Buffer>;
}

/** A folder with a SKILL.md, on the disk or in an archive. */
export interface Candidate {
  name: string;
  /** Where the user finds it. */
  path: string;
  listFiles(): AsyncIterable<SourceFile> | Iterable<SourceFile>;
}

export interface Source extends Disposable {
  candidates: Candidate[];
}

/** Deep enough for a repository's "plugins/x/skills/y", and no search of a whole disk. */
export const MAX_SKILL_DEPTH = 5;

/** What tools leave in a folder, and no skill needs. */
export function isClutter(name: string): boolean {
  return ['.git', '.DS_Store', '__MACOSX'].includes(name);
}

export function mayHoldSkills(folderName: string): boolean {
  return !isClutter(folderName) && folderName !== 'node_modules';
}
