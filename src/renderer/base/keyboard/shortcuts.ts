import { isMacPlatform } from '../platform/platform.ts';

const EMBEDDED_EDITORS = '.cm-editor, .cm-content, .monaco-editor, .xterm, webview, iframe';
const TEXT_FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="textbox"]';

/** The elements that keep the keys for themselves. */
const GUARDS = { 'embedded-editor': EMBEDDED_EDITORS, 'all-editable': `${EMBEDDED_EDITORS}, ${TEXT_FIELDS}` };

export interface Shortcut {
  key: string;
  shiftKey?: boolean;
  targetGuard?: keyof typeof GUARDS;
}

/** Cmd on macOS, Ctrl elsewhere, and not the other. */
export function isPrimaryModifierPressed({ metaKey, ctrlKey }: Pick<KeyboardEvent, 'metaKey' | 'ctrlKey'>): boolean {
  return isMacPlatform() ? metaKey && !ctrlKey : ctrlKey && !metaKey;
}

/**
 * Unlike `key`, the old `keyCode` names the Latin letter on a Cyrillic or Persian keyboard too. Never with Alt: Control
 * with Alt types letters such as "ś" and "Ł" on some keyboards.
 */
export function isLetterKey({ keyCode, altKey }: Pick<KeyboardEvent, 'keyCode' | 'altKey'>, letter: string): boolean {
  return !altKey && keyCode === letter.toUpperCase().charCodeAt(0);
}

export function isCtrlTabShortcut(event: KeyboardEvent): boolean {
  return event.ctrlKey && !event.metaKey && !event.altKey && event.key === 'Tab';
}

export function isNewChatShortcut(event: KeyboardEvent): boolean {
  return hasKeys(event, { key: 't' });
}

/** Whether the event is the primary modifier with this key, and still free to be taken. */
export function matchesShortcut(event: KeyboardEvent, shortcut: Shortcut): boolean {
  if (event.defaultPrevented || event.repeat || !hasKeys(event, shortcut)) return false;
  const guard = GUARDS[shortcut.targetGuard ?? 'all-editable'];
  return ![...event.composedPath(), document.activeElement].some(
    (target) => target instanceof Element && target.closest(guard),
  );
}

/** The neighbour of the current conversation; the walk wraps at both ends. */
export function cycleConversation(ids: readonly string[], currentId: string, step: 1 | -1): string | undefined {
  const index = ids.indexOf(currentId);
  return ids.length < 2 || index < 0 ? undefined : ids.at((index + step) % ids.length);
}

function hasKeys(event: KeyboardEvent, { key, shiftKey = false }: Shortcut): boolean {
  const hasModifiers = isPrimaryModifierPressed(event) && !event.altKey && event.shiftKey === shiftKey;
  return hasModifiers && isLetterKey(event, key);
}
