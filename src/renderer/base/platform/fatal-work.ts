import { readStoredTexts, writeStored } from './local-storage.ts';

const STORAGE_KEY = 'orvel.unfinished-work';
const MAX_REMEMBERED = 50;

/** What earlier pages began and never finished: they froze over it, or died of it. */
const fatal = new Set(readStoredTexts(STORAGE_KEY));
const underWay = new Set<string>();

// A page that ends in good order has not died of what it leaves unfinished.
globalThis.addEventListener?.('pagehide', () => {
  underWay.clear();
  remember();
});

/**
 * Does work on outside content that might freeze the window, unless it has done so once: a conversation that is opened
 * again would otherwise be lost for good. `name` tells this content from any other.
 */
export async function doUnlessFatal<Result>(name: string, work: () => Promise<Result>): Promise<Result | undefined> {
  if (fatal.has(name)) return undefined;
  underWay.add(name);
  remember();
  try {
    return await work();
  } finally {
    underWay.delete(name);
    remember();
  }
}

export const isFatal = (name: string): boolean => fatal.has(name);

/** For a person who wants to try: the page may have ended for another reason. */
export function forgiveFatal(name: string): void {
  fatal.delete(name);
  remember();
}

function remember(): void {
  writeStored(STORAGE_KEY, JSON.stringify([...fatal, ...underWay].slice(-MAX_REMEMBERED)));
}
