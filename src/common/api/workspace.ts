/*
 * Lists a workspace folder through the backend and shapes the answer as a tree node with its
 * direct children. The absolute folder path is first made relative to the workspace for the
 * request, and the same relative path is then the base of the paths in the nodes.
 */
import { httpGet } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { callEndpoint } from '../bridge/endpoints.ts';
import { normalizeSlashes, stripTrailingSlash } from './slashes.ts';

/**
 * Stands for the workspace itself in requests; nodes use an empty relative path instead.
 */
const ROOT = '.';

export interface WorkspaceFileNode {
  name: string;
  fullPath: string;
  /** Slash-separated; empty for the workspace itself. */
  relativePath: string;
  isDir: boolean;
  isFile: boolean;
  /** Only on the node of the listed folder. */
  children?: WorkspaceFileNode[];
}

interface ListingRequest {
  conversation_id: string;
  path: string;
  workspace: string;
  search?: string;
}

/**
 * An empty search becomes `undefined`, which `uriQuery` leaves out of the address.
 */
const listEntries = httpGet<{ name?: string; type: string }[], Omit<ListingRequest, 'workspace'>>(
  ({ conversation_id, path: folder, search }) =>
    path`/api/conversations/${conversation_id}/workspace` + uriQuery({ path: folder, search: search || undefined }),
);

/** Lists one folder of a workspace, as one node that holds the entries. */
export const getWorkspace = callEndpoint(async (request: ListingRequest): Promise<WorkspaceFileNode[]> => {
  const relativePath = absoluteToRelativePath(request.path, request.workspace);
  const entries = await listEntries.invoke({ ...request, path: relativePath });
  const workspace = stripTrailingSlash(request.workspace);
  const folder = relativePath === ROOT ? '' : relativePath;

  // With workspace `/home/a` and folder `src`, the entry `x.ts` gets the relative path `src/x.ts`
  // and the full path `/home/a/src/x.ts`. Any type other than `directory` counts as a file.
  const children = entries.map(({ name = '', type }) =>
    createNode(name, workspace, folder ? `${folder}/${name}` : name, type === 'directory'),
  );
  return [{ ...createNode((folder || workspace).split('/').at(-1) ?? '', workspace, folder, true), children }];
});

/** A path outside the workspace stays as it is. */
export function absoluteToRelativePath(absolutePath: string, workspace: string): string {
  if (!absolutePath || !workspace) return absolutePath || ROOT;
  const target = stripTrailingSlash(normalizeSlashes(absolutePath));
  const root = stripTrailingSlash(normalizeSlashes(workspace));
  if (target === root) return ROOT;
  // The slash after the root matters: without it `/home/ab` would pass as lying inside `/home/a`.
  return target.startsWith(`${root}/`) ? target.slice(root.length + 1) : absolutePath;
}

function createNode(name: string, workspace: string, relativePath: string, isDir: boolean): WorkspaceFileNode {
  const fullPath = relativePath ? `${workspace}/${relativePath}` : workspace;
  return { name, fullPath, relativePath, isDir, isFile: !isDir };
}
