import { createContext, use } from 'react';

export const SettingsViewModeProvider = createContext<'page' | 'modal'>('modal');

/** A view on a page leaves the scrolling to the page; in a dialog it scrolls by itself. */
export function useSettingsViewMode() {
  return use(SettingsViewModeProvider);
}
