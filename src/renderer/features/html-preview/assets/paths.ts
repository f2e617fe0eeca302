import { resolveRelativePath, stripFileScheme } from '../../../state/files/document-addresses.ts';

const DRIVE = /^[a-z]:/i;

/** The file that a document means by this path. Throws when it lies outside the workspace. */
export function resolveWorkspaceAssetPath(documentPath: string, assetPath: string, workspace?: string): string {
  const folder = withSlashes(stripFileScheme(documentPath)).replace(/[^/]*$/, '');
  const asset = withSlashes(assetPath);
  const path = normalizeAbsolutePath(asset.startsWith('/') || DRIVE.test(asset) ? asset : folder + asset);
  if (isPathInsideWorkspace(workspace, path)) return path;
  throw new Error(`Path traversal blocked: "${assetPath}" resolves outside workspace`);
}

export function normalizeAbsolutePath(path: string): string {
  return (DRIVE.test(path) ? '' : '/') + resolveRelativePath('', withSlashes(path));
}

export function isPathInsideWorkspace(workspace: string | undefined, path: string): boolean {
  const segments = splitPath(path);
  return splitPath(workspace ?? '').every((segment, index) => segment === segments[index]);
}

function splitPath(path: string): string[] {
  return path.split(/[/\\]/).filter(Boolean);
}

function withSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}
