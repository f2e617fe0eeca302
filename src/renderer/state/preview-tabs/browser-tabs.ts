export const BLANK_PAGE_URL = 'about:blank';
export const NEW_TAB_TITLE = 'New Tab';
export const MAX_BROWSER_TABS = 10;
