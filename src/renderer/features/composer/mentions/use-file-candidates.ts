import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toExplorerKey } from '../../../../common/explorer-keys.ts';
import type { WorkspaceSearchHit } from '../../../../common/records/explorer.ts';
import { useWorkspaceSearch } from '../../../state/explorer/search.ts';
import { rankSearchHits, searchHitToFileItem } from '../../../state/explorer/search-hits.ts';
import type { SelectedFile } from '../../../state/files/selected-file.ts';
import { useCurrentProjectId } from '../../../state/projects/current-project.ts';
import { formatExplorerPathLabel, useProjectRecord } from '../../../state/projects/project-record.ts';
import { FILE_MENTION_LIMIT, rankFileMentions, toFileMentionItem } from '../file-mention-ranking.ts';
import type { MentionToken } from '../mention-tokens.ts';

/** The files that an open `@` may stand for: searched in the project's folders, else taken from the workspace. */
export function useFileCandidates(token: MentionToken | undefined, workspace: string | undefined) {
  const query = useDeferredValue(token?.query ?? '');
  const project = useProjectFileMentionSearch(query, token !== undefined);
  const listed = useWorkspaceFiles(project.active || !token ? undefined : workspace, token?.start);
  const ranked = useMemo(() => rankFileMentions(listed.files, query), [listed.files, query]);
  const { items, loading } = project.active ? project : { items: ranked, loading: listed.loading };

  function getSubtitle({ chatRef }: SelectedFile): string | undefined {
    if (chatRef?.kind !== 'project') return undefined;
    return formatExplorerPathLabel(chatRef.pe_id, chatRef.relative_path, project.peNames);
  }
  return { items, loading: loading && items.length === 0, getSubtitle };
}

function useProjectFileMentionSearch(query: string, isOpen: boolean) {
  const { searchRoots, peNames } = useProjectRecord(useCurrentProjectId());
  const active = searchRoots.length > 0;
  const view = useWorkspaceSearch('mention', searchRoots, active && isOpen ? query : undefined);
  const [settledHits, setSettledHits] = useState<WorkspaceSearchHit[]>();
  if (view?.status !== 'searching' && view?.hits !== settledHits) setSettledHits(view?.hits);
  // What was found a moment ago stays, as far as it still fits: Enter in an emptied menu would send the message.
  const items = useMemo(() => {
    const hits = new Map([...(settledHits ?? []), ...(view?.hits ?? [])].map((hit) => [toExplorerKey(hit), hit]));
    return rankSearchHits([...hits.values()], query)
      .slice(0, FILE_MENTION_LIMIT)
      .map(searchHitToFileItem);
  }, [settledHits, view?.hits, query]);
  return { active, items, peNames, loading: view?.query !== query || view.status === 'searching' };
}

const NO_FILES: SelectedFile[] = [];

/** Read anew for each token, so that files which an agent has just made are there. */
function useWorkspaceFiles(root: string | undefined, tokenStart: number | undefined) {
  const [files, setFiles] = useState<SelectedFile[]>();
  useEffect(() => {
    if (root === undefined || tokenStart === undefined) return;
    let isCurrent = true;
    void ipcBridge.fs.listWorkspaceFiles
      .invoke({ root })
      .catch((error: unknown) => console.warn('[SendBox] Failed to load workspace file mentions:', error))
      .then((listed) => isCurrent && setFiles(listed?.map(toFileMentionItem) ?? NO_FILES));
    return () => {
      isCurrent = false;
      setFiles(undefined);
    };
  }, [root, tokenStart]);
  return { files: files ?? NO_FILES, loading: files === undefined };
}
