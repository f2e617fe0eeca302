import { dispatchPageEvent, onPageEvent, type PageEventDetails } from '../../base/platform/page-events.ts';

const UPDATE_BADGE_EVENT = 'kestui-update-badge-state-changed';

/** The title bar shows its badge for every status but "idle". */
export type UpdateBadgeState = PageEventDetails[typeof UPDATE_BADGE_EVENT];

let state: UpdateBadgeState = { status: 'idle', version: '' };

export function getUpdateBadgeState(): UpdateBadgeState {
  return state;
}

export function setUpdateBadgeState(next: UpdateBadgeState): void {
  if (next.status === state.status && next.version === state.version) return;
  state = next;
  dispatchPageEvent(UPDATE_BADGE_EVENT, state);
}

export function subscribeUpdateBadgeState(listener: (state: UpdateBadgeState) => void): () => void {
  return onPageEvent(UPDATE_BADGE_EVENT, listener);
}
