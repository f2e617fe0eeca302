import type { TFunction } from 'i18next';
import { APP_DISPLAY_NAME } from '../../../common/backend-client/brand.ts';
import { hasErrorCode, rootMessage } from '../../../common/values.ts';
import { isUrlWithinUpdateFeed } from './feed.ts';

const MAX_REDIRECTS = 8;

/** The feed, and what it takes to talk to it. */
export interface UpdateChannel {
  feedUrl: string;
  fetch: typeof fetch;
  /** Errors reach the windows in the person's language. */
  t: TFunction;
  /** The automatic path words this refusal in its own way. */
  outsideFeedMessage?: string;
}

export function assertAllowedUrl({ feedUrl, t, outsideFeedMessage }: UpdateChannel, address: string): URL {
  const url = URL.parse(address);
  if (!url) throw new Error(t('update.errors.invalidUrl'));
  if (isUrlWithinUpdateFeed(url, feedUrl)) return url;
  throw new Error(outsideFeedMessage ?? t('update.errors.hostNotAllowed', { host: url.hostname }));
}

/** The one way in which updates reach the network. Each hop is checked before it is asked. */
export async function fetchWithAllowlistedRedirects(
  channel: UpdateChannel,
  address: string,
  signal: AbortSignal,
  resumeOffset = 0,
): Promise<Response> {
  const headers = {
    'User-Agent': APP_DISPLAY_NAME,
    // Lengths and ranges must count the bytes of the file itself.
    'Accept-Encoding': 'identity',
    ...(resumeOffset > 0 && { Range: `bytes=${resumeOffset}-` }),
  };
  let next = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const url = assertAllowedUrl(channel, next);
    const response = await channel.fetch(url, { redirect: 'manual', signal, headers });
    if (response.status < 300 || response.status > 399) return response;

    await response.body?.cancel();
    const location = response.headers.get('location');
    if (!location) throw new Error(channel.t('update.errors.redirectNoLocation'));
    next = URL.parse(location, url.href)?.href ?? location;
  }
  throw new Error(channel.t('update.errors.tooManyRedirects'));
}

/** A broken connection is only "fetch failed" or "terminated" to `fetch`, which keeps the reason in the cause. */
export function explainFailure({ t }: UpdateChannel, error: unknown): unknown {
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT'))
    return new Error(t('common.backendStartup.diskFull.title'), { cause: error });
  const reason = error instanceof TypeError && error.cause && rootMessage(error);
  return reason ? new Error(`${t('login.errors.networkError')} (${reason})`, { cause: error }) : error;
}
