import { execFileSync } from 'node:child_process';
import { devNull } from 'node:os';
import { writeFiles } from './temporary-folder.ts';

/** Keeps the settings of whoever runs the tests out of them. */
export const PLAIN_GIT_ENVIRONMENT = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' };

export function runGit(folder: string, ...args: string[]): string {
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', '-c', 'gc.auto=0'];
  const env = { ...process.env, ...PLAIN_GIT_ENVIRONMENT };
  return execFileSync('git', ['-C', folder, ...identity, ...args], { env, encoding: 'utf8', stdio: 'pipe' });
}

/** A repository on the branch "main", with these files in its one commit. */
export function createRepository(folder: string, files: Record<string, string>): void {
  writeFiles(folder, files);
  runGit(folder, 'init', '--quiet', '--initial-branch=main');
  runGit(folder, 'add', '--all');
  runGit(folder, 'commit', '--quiet', '--message=First');
}
