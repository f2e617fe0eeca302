const VERSION_CHECK_MS = 3_000;

/** Code that is fetched at its first use did not arrive. */
export class CodeNotLoadedError extends Error {
  /** The server has another version by now, and no longer the files of this page. */
  readonly isPageOutdated: boolean;

  constructor(isPageOutdated: boolean, cause: unknown) {
    super(isPageOutdated ? 'The page is older than its server' : 'A part of the page could not be loaded', { cause });
    this.isPageOutdated = isPageOutdated;
  }
}

/** Runs an `import()`, and tells a server that has been updated from one that cannot be reached. */
export async function fetchCode<Module>(load: () => Promise<Module>): Promise<Module> {
  try {
    return await load();
  } catch (error) {
    throw new CodeNotLoadedError(await isPageOutdated(), error);
  }
}

async function isPageOutdated(): Promise<boolean> {
  const entry = document.querySelector('script[type=module][src]')?.getAttribute('src');
  if (!entry) return false;
  try {
    const signal = AbortSignal.timeout(VERSION_CHECK_MS);
    const response = await fetch('/index.html', { cache: 'no-store', signal });
    return response.ok && !(await response.text()).includes(entry);
  } catch {
    // No server answers, so nothing is known of its version.
    return false;
  }
}
