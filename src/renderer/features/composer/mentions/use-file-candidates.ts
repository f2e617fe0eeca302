import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toExplorerKey } from '../../../../common/explorer-keys.ts';
import type { WorkspaceSearchHit } from '../../../../common/records/explorer.ts';
import { useWorkspaceSearch } from '../../../state/explorer/search.ts';
import { rankSearchHits, searchHitToFileItem } from '../../../state/explorer/search-hits.ts';
import { getSelectedFileKey, type SelectedFile } from '../../../state/files/selected-file.ts';
import { useCurrentProjectId } from '../../../state/projects/current-project.ts';
import { formatExplorerPathLabel, useProjectRecord } from '../../../state/projects/project-record.ts';
import { FILE_MENTION_LIMIT, rankFileMentions, toFileMentionItem } from '../file-mention-ranking.ts';
import type { MentionToken } from '../mention-tokens.ts';

/** The files that an open `@` may stand for: searched in the project's folders, else taken from the workspace. */
export function useFileCandidates(token: MentionToken | undefined, workspace: string | undefined) {
  const wanted = token?.query ?? '';
  const query = useDeferredValue(wanted);
  const project = useProjectFileMentionSearch(query, token !== undefined);
  const listed = useWorkspaceFiles(project.active || !token ? undefined : workspace, token?.start);
  const ranked = useMemo(() => rankFileMentions(listed.files, query), [listed.files, query]);
  const found = project.active ? project : { ...listed, items: ranked };
  // Typed in haste, the query is ahead of the list for a moment, and Enter would take what fits the former one.
  const items = query === wanted ? found.items : rankFileMentions(found.items, wanted);

  function getSubtitle({ chatRef }: SelectedFile): string | undefined {
    if (chatRef?.kind !== 'project') return undefined;
    return formatExplorerPathLabel(chatRef.pe_id, chatRef.relative_path, project.peNames);
  }
  return {
    items,
    isSearching: found.loading || query !== wanted,
    hasFailed: found.hasFailed,
    getId: (file: SelectedFile) => getSelectedFileKey(file),
    getSubtitle,
  };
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
  return {
    active,
    items,
    peNames,
    loading: view?.query !== query || view.status === 'searching',
    hasFailed: view?.status === 'error',
  };
}

const UNREAD: { files: SelectedFile[]; loading: boolean; hasFailed: boolean } = {
  files: [],
  loading: true,
  hasFailed: false,
};

/** Read anew for each token, so that files which an agent has just made are there. */
function useWorkspaceFiles(root: string | undefined, tokenStart: number | undefined) {
  const [listed, setListed] = useState(UNREAD);
  useEffect(() => {
    if (root === undefined || tokenStart === undefined) return;
    let isCurrent = true;
    ipcBridge.fs.listWorkspaceFiles.invoke({ root }).then(
      (files) => isCurrent && setListed({ files: files.map(toFileMentionItem), loading: false, hasFailed: false }),
      (error: unknown) => {
        console.warn('[SendBox] Failed to load workspace file mentions:', error);
        if (isCurrent) setListed({ files: [], loading: false, hasFailed: true });
      },
    );
    return () => {
      isCurrent = false;
      setListed(UNREAD);
    };
  }, [root, tokenStart]);
  return listed;
}
