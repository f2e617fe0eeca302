/*
 * Runs the window's one file search over the "fs" topic and offers its view to React. The hook
 * waits for typing to pause, then starts a run; matches arrive as notices and are ranked again as
 * they come, until the answer or an error ends the run. `running` holds the current id and hits,
 * by which news of replaced searches is told apart, while the view also keeps the result after the
 * end.
 */
import { useEffect, useEffectEvent } from 'react';
import { type ExplorerKey, toExplorerKey } from '../../../common/explorer-keys.ts';
import type { ExplorerFileRef, WorkspaceSearchHit } from '../../../common/records/explorer.ts';
import { errorMessage } from '../../../common/values.ts';
import { createStore, useStore } from '../../base/react/store.ts';
import { type FsTopic, fsTopic } from './fs-client.ts';
import { rankSearchHits } from './search-hits.ts';

const SEARCH_DEBOUNCE_MS = 150;

/** The explorer's search box, or the composer's menu of files. */
type SearchOwner = 'panel' | 'mention';

export interface WorkspaceSearchView {
  owner: SearchOwner | null;
  query: string;
  /** Best first. */
  hits: WorkspaceSearchHit[];
  status: 'idle' | 'searching' | 'done' | 'error';
  limitReached: boolean;
  /**
   * Can exceed the length of `hits`, which leaves out what the ranking rejects.
   */
  total: number;
  error?: string;
}

const IDLE: WorkspaceSearchView = { owner: null, query: '', hits: [], status: 'idle', limitReached: false, total: 0 };

const workspaceSearch = createWorkspaceSearch(fsTopic);

/**
 * Searches for `query` shortly after it has changed, and calls the search off when there is none. Answers nothing while
 * the window's one search is not this owner's.
 */
export function useWorkspaceSearch(owner: SearchOwner, roots: ExplorerFileRef[], query: string | undefined) {
  // Reads the owner and roots of the latest render, so a new `roots` array does not restart the
  // timer. New roots alone start no search either.
  const run = useEffectEvent((text: string) => workspaceSearch.runWorkspaceSearch(owner, roots, text));
  useEffect(() => {
    if (query === undefined) return;
    const timer = setTimeout(() => run(query), SEARCH_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [query]);

  const isWanted = query !== undefined;
  // The cleanup runs when the query becomes undefined, the owner changes or the view unmounts. A
  // changed text does not cancel; the next run replaces the old one.
  useEffect(() => (isWanted ? () => workspaceSearch.cancelWorkspaceSearch(owner) : undefined), [owner, isWanted]);

  return useStore(workspaceSearch.view, (view) => (isWanted && view.owner === owner ? view : undefined));
}

/** One search at a time: a new one of either owner replaces the one that runs. */
export function createWorkspaceSearch({ getClient, listen }: FsTopic) {
  const view = createStore(IDLE);
  let running: { id: number; hits: Map<ExplorerKey, WorkspaceSearchHit> } | undefined;

  listen({
    onNotice({ method, params }) {
      // With no search running the id is undefined, so late matches are dropped here as well.
      if (method !== 'fs/searchMatch' || params.search_id !== running?.id) return;
      const { hits } = running;
      const known = hits.size;
      for (const hit of params.matches) hits.set(toExplorerKey(hit), hit);
      // Matches that were all known already leave the view alone, which spares a ranking and a
      // render.
      if (hits.size === known) return;
      view.update((shown) => ({ ...shown, hits: rankSearchHits([...hits.values()], shown.query) }));
    },
  });

  function runWorkspaceSearch(owner: SearchOwner, roots: ExplorerFileRef[], query: string, limit?: number): void {
    if (running) getClient().abandon(running.id);
    const { id, result } = getClient().requestWithId('fs/search', { roots, query, limit });
    const hits = new Map<ExplorerKey, WorkspaceSearchHit>();
    running = { id, hits };
    view.set({ ...IDLE, owner, query, status: 'searching' });

    function end(outcome: Partial<WorkspaceSearchView>): void {
      // A newer run or a cancel has taken over, and its view must not be overwritten by this
      // outcome.
      if (running?.id !== id) return;
      running = undefined;
      // The outcome is laid over the view, so hits found before an error stay visible.
      view.update((shown) => ({ ...shown, ...outcome }));
    }
    result.then(
      (answer) =>
        end({ status: 'done', limitReached: answer.limit_reached === true, total: answer.total ?? hits.size }),
      (error: unknown) => end({ status: 'error', error: errorMessage(error) }),
    );
  }

  function cancelWorkspaceSearch(owner: SearchOwner): void {
    // The owner stays in the view after a search has ended, so its cancel then clears the old hits
    // without telling the backend. The other owner's cancel does nothing.
    if (view.get().owner !== owner) return;
    if (running) {
      getClient().notify('fs/searchCancel', { search_id: running.id });
      getClient().abandon(running.id);
    }
    running = undefined;
    view.set(IDLE);
  }

  return { view, runWorkspaceSearch, cancelWorkspaceSearch };
}
