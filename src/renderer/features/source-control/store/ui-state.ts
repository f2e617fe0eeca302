/*
 * Keeps how the panel is arranged, one state per project, in memory and in local storage.
 * `setScmUiProject` loads a project's state, and `changeScmUi` writes each change to storage and
 * then to the store that components read. Stored text is checked field by field on the way in, so
 * whatever does not fit gives way to a default.
 */
import { isRecord, parseJson } from '../../../../common/values.ts';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { createStore, useStore } from '../../../base/react/store.ts';
import { clamp } from '../../../base/values/clamp.ts';

const STORAGE_PREFIX = 'scm-ui:';
export const SECTION_HEADER_PX = 24;
const MIN_SECTION_BODY_PX = 40;
/**
 * Used while the height of the panel is not known.
 */
const UNMEASURED_BODY_PX = 240;
const DEFAULT_CHANGES_SHARE = 0.6;

export type SectionId = 'repositories' | 'changes';

/** How the panel is arranged for one project. */
export interface ScmUiState {
  collapsed: Partial<Record<SectionId, boolean>>;
  /**
   * In pixels. A section without an entry has no height set by the user.
   */
  heights: Partial<Record<SectionId, number>>;
  viewMode: 'list' | 'tree';
  /** Absent or empty, every directory is expanded. */
  treeExpanded?: string[];
  /** The repositories whose worktrees are hidden. */
  repoCollapsed: string[];
}

const current = createStore<{ projectId: string | null; state: ScmUiState }>({
  projectId: null,
  state: parseUiState(''),
});

export function useScmUiStore(): ScmUiState {
  return useStore(current, ({ state }) => state);
}

export function setScmUiProject(projectId: string): void {
  // Without this, the state in memory would be replaced by what storage holds each time the panel
  // mounts.
  if (projectId === current.get().projectId) return;
  current.set({ projectId, state: parseUiState(readStored(STORAGE_PREFIX + projectId) ?? '') });
}

export function changeScmUi(fields: Partial<ScmUiState>): void {
  const { projectId } = current.get();
  // The merge is shallow: to change one section in `collapsed` or `heights`, a caller has to pass
  // the other sections along.
  const state = { ...current.get().state, ...fields };
  // `JSON.stringify` leaves out undefined fields, so an empty list is not written; reading turns
  // the absent field back into an empty list.
  const repoCollapsed = state.repoCollapsed.length > 0 ? state.repoCollapsed : undefined;
  // Without a project the change lives in memory only.
  if (projectId) writeStored(STORAGE_PREFIX + projectId, JSON.stringify({ ...state, repoCollapsed }));
  current.set({ projectId, state });
}

/** While the repositories are listed above it. */
export function computeChangesBodyHeight(storedPx: number | undefined, panelPx: number | undefined): number {
  // A height of 0 counts as unmeasured too. There is no upper limit to apply yet, only the lower
  // one: a stored 10 becomes 40.
  if (!panelPx) return Math.max(storedPx ?? UNMEASURED_BODY_PX, MIN_SECTION_BODY_PX);
  const wanted = storedPx ?? Math.round(panelPx * DEFAULT_CHANGES_SHARE);
  // The upper bound leaves a header and a smallest body for the other section. A panel of 400
  // allows at most 400 - 24 - 40 = 336, so its default of 240 passes unchanged.
  return clamp(wanted, MIN_SECTION_BODY_PX, panelPx - SECTION_HEADER_PX - MIN_SECTION_BODY_PX);
}

function parseUiState(text: string): ScmUiState {
  const stored = parseJson(text);
  // Text that holds no record gives the defaults: list view, nothing collapsed, no heights.
  const { collapsed, heights, viewMode, treeExpanded, repoCollapsed } = isRecord(stored) ? stored : {};
  return {
    collapsed: pickValues(collapsed, (value) => typeof value === 'boolean'),
    heights: pickValues(heights, (value): value is number => typeof value === 'number' && value > 0),
    viewMode: viewMode === 'tree' ? 'tree' : 'list',
    treeExpanded: pickTexts(treeExpanded),
    repoCollapsed: pickTexts(repoCollapsed) ?? [],
  };
}

/**
 * Drops the entries that fail the check and keeps the rest: heights of 300 and -5 leave just the
 * 300. The keys are not checked.
 */
function pickValues<Value>(record: unknown, isValid: (value: unknown) => value is Value): Record<string, Value> {
  const entries = Object.entries(isRecord(record) ? record : {});
  return Object.fromEntries(entries.flatMap(([key, value]) => (isValid(value) ? [[key, value] as const] : [])));
}

/**
 * Returns undefined for anything but a list, so the caller decides what absence means:
 * `repoCollapsed` becomes empty, `treeExpanded` stays absent.
 */
function pickTexts(list: unknown): string[] | undefined {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : undefined;
}
