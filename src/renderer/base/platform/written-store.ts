import { parseJson } from '../../../common/values.ts';
import { createStore, type Store } from '../react/store.ts';
import { takeOverClosedTab, type WrittenKey } from './closed-tab.ts';
import { isDesktopApp } from './platform.ts';

/** A quitting browser does not wait for "pagehide", and nobody quits sooner than this after a key. */
const SAVE_DELAY_MS = 100;

/**
 * Holds what is being written, and hands it to the next page, which may be of another release. That page comes after a
 * reload, a crash or a restart. In a browser, each tab has its own.
 */
export function createWrittenStore<State>(
  key: WrittenKey,
  read: (left: unknown) => State,
): Store<State> & { save(): void } {
  const store = createStore(read(readLeft(key)));
  let timer: ReturnType<typeof setTimeout> | undefined;

  function save(): void {
    clearTimeout(timer);
    timer = undefined;
    try {
      getTabStorage().setItem(key, JSON.stringify(store.get()));
    } catch {
      // A browser may refuse storage, or have no room. The text then lives as long as the page.
    }
  }

  store.subscribe(() => {
    timer ??= setTimeout(save, SAVE_DELAY_MS);
  });
  // Before the words of a closing tab are gathered.
  globalThis.addEventListener?.('pagehide', save, { capture: true });
  return { ...store, save };
}

/** The storage of this window alone. The desktop has only one. Throws where storage is refused. */
export function getTabStorage(): Storage {
  if (isDesktopApp()) return localStorage;
  takeOverClosedTab();
  return sessionStorage;
}

/** What a former version has written under a name that is used no more. It is there only once. */
export function takeLeft(key: string): unknown {
  const left = readLeft(key);
  if (left !== undefined) getTabStorage().removeItem(key);
  return left;
}

function readLeft(key: string): unknown {
  try {
    return parseJson(getTabStorage().getItem(key) ?? '');
  } catch {
    // Refused storage holds nothing.
    return undefined;
  }
}
