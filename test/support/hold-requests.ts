import type { Page } from 'playwright-core';

/** Keeps the page's requests to these addresses on their way until the returned function is called. */
export async function holdRequests(
  page: Page,
  address: string | RegExp,
  options?: { times?: number },
): Promise<() => void> {
  const release = Promise.withResolvers<void>();
  await page.route(address, (route) => release.promise.then(() => route.continue()), options);
  return release.resolve;
}
