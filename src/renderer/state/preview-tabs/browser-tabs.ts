/*
 * Holds the fixed values for browser tabs and counts two content types as web pages.
 */
import type { PreviewTab } from './tab.ts';

export const BLANK_PAGE_URL = 'about:blank';
export const NEW_TAB_TITLE = 'New Tab';
export const MAX_BROWSER_TABS = 10;

export function isWebPage({ content_type }: Pick<PreviewTab, 'content_type'>): boolean {
  return content_type === 'browser' || content_type === 'url';
}
