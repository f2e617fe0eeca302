import { fieldsOf, parseJson } from '../../../common/values.ts';
import { readStored, removeStored, writeStored } from './local-storage.ts';
import { touchScreen } from './media-query.ts';

/** What begins with "orvel.session." goes at sign-out. */
const COPY_PREFIX = 'orvel.session.tab/';
const TAB_KEY = 'orvel.tab';
const QUEUE_PREFIX = 'conversation-command-queue/';
/** All stores of written words, and of what they were to become. */
const WRITTEN_KEYS = [
  'orvel.drafts',
  'orvel.home-chats',
  'orvel.kept-dictations',
  'orvel.media-drafts',
  'orvel.media-options',
  'orvel.question-answers',
  'orvel.refusal-reasons',
] as const;

export type WrittenKey = (typeof WRITTEN_KEYS)[number];

let isTakenOver = false;

const isWritten = (key: string) => key.startsWith(QUEUE_PREFIX) || WRITTEN_KEYS.some((written) => written === key);

/**
 * A browser throws the storage of a tab away when it closes. The words in it wait for the next tab that is opened, which
 * takes them once.
 */
export function takeOverClosedTab(): void {
  if (isTakenOver) return;
  const lastId = sessionStorage.getItem(TAB_KEY);
  // A new one for each page: a duplicated tab begins with all that the first one has stored.
  sessionStorage.setItem(TAB_KEY, String(Date.now()));
  isTakenOver = true;
  if (lastId) {
    removeStored(COPY_PREFIX + lastId);
    return;
  }
  const [latest] = Object.keys(localStorage)
    .filter((key) => key.startsWith(COPY_PREFIX))
    .map((key) => ({ key, copy: fieldsOf(parseJson(readStored(key) ?? '')) }))
    // A phone does not say whether a tab in the background was closed.
    .filter(({ copy }) => copy.isClosed || touchScreen.get())
    .sort((one, other) => Number(other.copy.leftAt) - Number(one.copy.leftAt));
  if (!latest) return;
  for (const [key, text] of Object.entries(fieldsOf(latest.copy.texts))) sessionStorage.setItem(key, String(text));
  removeStored(latest.key);
}

/** For a browser's page, as long as it lives. */
export function leaveWordsAtClosing(hasWords: () => boolean): void {
  try {
    takeOverClosedTab();
  } catch {
    // Refused storage holds nothing.
    return;
  }
  const copyKey = COPY_PREFIX + sessionStorage.getItem(TAB_KEY);
  let isClosed = false;

  function leave(): void {
    if (!hasWords()) return;
    const texts = Object.fromEntries(Object.entries(sessionStorage).filter(([key]) => isWritten(key)));
    writeStored(copyKey, JSON.stringify({ isClosed, leftAt: Date.now(), texts }));
  }

  /** The page was only reloaded, or somebody has come back to it. */
  function forget(): void {
    isClosed = false;
    removeStored(copyKey);
  }

  addEventListener('pagehide', () => {
    isClosed = true;
    leave();
  });
  addEventListener('pageshow', forget);
  document.addEventListener('visibilitychange', () => (document.hidden ? leave() : forget()));
}
