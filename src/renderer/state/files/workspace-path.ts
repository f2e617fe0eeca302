import { resolveRelativePath } from './document-addresses.ts';

const ABSOLUTE_PATH = /^([a-z]:)?[/\\]/i;

/** A path inside the workspace, which ".." cannot leave. An absolute path names its file already and stays as it is. */
export function joinWorkspacePath(base: string, path: string): string {
  if (ABSOLUTE_PATH.test(path)) return path;
  return `${base}/${resolveRelativePath('', path.replaceAll('\\', '/'))}`.replace(/[/\\]+/g, '/');
}
