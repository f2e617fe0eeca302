/*
 * Reads one project over the IPC bridge through SWR and derives from its explorer entries the
 * folder forms that callers use. The project id is part of the cache key, so components asking for
 * the same project share one request and record. The derived forms are rebuilt only when the
 * record changes, which keeps their identity stable between renders.
 */
import { useMemo } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Project, ProjectEntry } from '../../../common/records/project.ts';
import { getPathBaseName } from '../files/file-names.ts';

const EXPLORER_PROJECT_CACHE_KEY = 'explorer-project/';

export interface ExplorerRoot {
  pe_id: string;
  title: string;
  role: ProjectEntry['role'];
  runtimeStatus: string;
}

/** A project's record, which all its users share, and its folders in the forms that they need. */
export function useProjectRecord(projectId: string | null | undefined) {
  // Without an id the key is null and SWR sends no request, so the empty id below never reaches
  // the backend.
  const { data, error, isLoading, mutate } = useSWR(projectId ? EXPLORER_PROJECT_CACHE_KEY + projectId : null, () =>
    ipcBridge.project.get.invoke({ project_id: projectId ?? '' }),
  );
  // An answer for another id counts as no project, and the folder lists are then empty.
  const project = data?.project_id === projectId ? data : undefined;
  const folders = useMemo(() => {
    const roots = project ? explorerRootsFromProject(project) : [];
    return {
      roots,
      searchRoots: roots.map(({ pe_id }) => ({ pe_id, relative_path: '' })),
      peNames: Object.fromEntries(roots.map(({ pe_id, title }) => [pe_id, title])),
    };
  }, [project]);
  return { ...folders, project, error, isLoading, reload: () => mutate() };
}

export function formatExplorerPathLabel(peId: string, relativePath: string, folderTitles: Record<string, string>) {
  // An empty path or unknown folder drops out together with its separator: "Docs" and "a/b.md"
  // give "Docs · a/b.md", "Docs" and "" give "Docs".
  return [folderTitles[peId], relativePath].filter(Boolean).join(' · ');
}

function explorerRootsFromProject({ explorer }: Project): ExplorerRoot[] {
  return explorer.entries.map(({ pe_id, display_name, display_path, role, runtime_status }) => ({
    pe_id,
    title: display_name?.trim() || getPathBaseName(display_path) || pe_id,
    role,
    runtimeStatus: runtime_status,
  }));
}
