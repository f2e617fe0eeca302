import { readStored, writeStored } from '../platform/local-storage.ts';

const OWNER_KEY = 'orvel.account.owner';
/** What the login page needs, and what is about this machine. */
const KEPT_KEYS = /^(__kestui_theme|i18nextLng|orvel\.rezu\..*)$/;

/**
 * Another account has another backend behind it, so nothing that the window holds is of use any more: it empties its
 * storage and loads anew. Tells whether it does.
 */
export function handWindowTo(accountId: string, forgetUser: () => void): boolean {
  const isOwner = (readStored(OWNER_KEY) ?? '') === accountId;
  // Another tab may have handed the browser over already, while this one still holds words of the former account.
  if (isOwner && holdTabFor(accountId)) return false;
  writeStored(OWNER_KEY, accountId);
  // Storage that is refused holds nothing of anybody, and would have us reload without end.
  if (readStored(OWNER_KEY) !== accountId) return false;
  forgetUser();
  // Views write their state as they go, so the storage is emptied last.
  addEventListener('pagehide', () => {
    for (const key of isOwner ? [] : Object.keys(localStorage)) {
      if (key !== OWNER_KEY && !KEPT_KEYS.test(key)) localStorage.removeItem(key);
    }
    sessionStorage.clear();
  });
  // Nobody may stay on a page of the former account to finish a form.
  addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), { capture: true });
  // After the login page has noted the name to remember.
  setTimeout(() => {
    history.replaceState(null, '', '#/');
    location.reload();
  });
  return true;
}

/** Tells whether this tab holds nothing of another account. */
function holdTabFor(accountId: string): boolean {
  try {
    const owner = sessionStorage.getItem(OWNER_KEY) ?? accountId;
    sessionStorage.setItem(OWNER_KEY, accountId);
    return owner === accountId;
  } catch {
    // Refused storage holds nothing.
    return true;
  }
}
