import { resolveRelativePath } from './document-addresses.ts';

export function isAbsolutePath(path: string): boolean {
  return /^([a-z]:)?[/\\]/i.test(path);
}

/** A path inside the workspace, which ".." cannot leave. An absolute path names its file already and stays as it is. */
export function joinWorkspacePath(base: string, path: string): string {
  if (isAbsolutePath(path)) return path;
  return `${base}/${resolveRelativePath('', path.replaceAll('\\', '/'))}`.replace(/[/\\]+/g, '/');
}

/** The file that an agent or a message names, which may lie beside the workspace: here ".." keeps its meaning. */
export function resolveWorkspaceFilePath(path: string, workspace: string | undefined): string {
  if (!path || !workspace || isAbsolutePath(path)) return path;
  const inside = path.replace(/[/\\]+/g, '/').replace(/^\.?\//, '');
  return `${workspace.replace(/[/\\]+$/, '')}/${inside}`;
}
