const ABSOLUTE_PATH = /^([a-z]:)?[/\\]/i;

/** A path inside the workspace, which ".." cannot leave. An absolute path names its file already and stays as it is. */
export function joinWorkspacePath(base: string, path: string): string {
  if (ABSOLUTE_PATH.test(path)) return path;
  const segments: string[] = [];
  for (const segment of path.split(/[/\\]/)) {
    if (segment === '..') segments.pop();
    else if (segment !== '.' && segment !== '') segments.push(segment);
  }
  return `${base}/${segments.join('/')}`.replace(/[/\\]+/g, '/');
}
