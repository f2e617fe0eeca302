import { useSyncExternalStore } from 'react';
import type { ThemeAppearance } from '../../../common/records/theme.ts';

export const TOKENS_ELEMENT_ID = 'theme-tokens';
export const DECORATION_ELEMENT_ID = 'theme-decoration';

export function getDocumentTheme(): ThemeAppearance {
  return document.documentElement.dataset.theme === 'dark' ? 'dark' : 'light';
}

/** For views that choose a light or a dark variant themselves. Works without `ThemeProvider`. */
export function useDocumentTheme(): ThemeAppearance {
  return useSyncExternalStore(onAppearanceChange, getDocumentTheme);
}

/** Calls back when the root's variables may have changed: by the appearance, the fonts or a theme's style elements. */
export function onDocumentLookChange(listener: () => void): () => void {
  const observer = new MutationObserver((changes) => {
    if (changes.some((change) => change.type === 'attributes' || touchesThemeStyle(change))) listener();
  });
  observer.observe(document.documentElement, { attributeFilter: ['data-theme', 'style'] });
  observer.observe(document.head, { childList: true, subtree: true });
  return () => observer.disconnect();
}

function onAppearanceChange(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => observer.disconnect();
}

function touchesThemeStyle({ target, addedNodes, removedNodes }: MutationRecord): boolean {
  return [target, ...addedNodes, ...removedNodes].some(
    (node) => node instanceof HTMLStyleElement && [TOKENS_ELEMENT_ID, DECORATION_ELEMENT_ID].includes(node.id),
  );
}
