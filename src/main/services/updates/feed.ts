import { APP_DISPLAY_NAME } from '../../../common/backend-client/brand.ts';

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The address that all updates come from; nothing when this product has no update channel. */
export function resolveUpdateFeedUrl(env = process.env, displayName = APP_DISPLAY_NAME): string | undefined {
  if (displayName.toLowerCase() !== 'orvel rure') return undefined;
  return normalizeUpdateFeedUrl(env.ORVEL_REZU_UPDATE_FEED_URL, env);
}

/** HTTPS and nothing but a folder, without its final slash. */
export function normalizeUpdateFeedUrl(value: string | undefined, env = process.env): string | undefined {
  const url = URL.parse(value?.trim() ?? '');
  if (!url || url.username || url.password || url.search || url.hash) return undefined;
  const isLocalTest = env.ORVEL_REZU_UPDATE_TEST === '1' && url.protocol === 'http:' && isOnLoopback(url);
  if (url.protocol !== 'https:' && !isLocalTest) return undefined;
  return (url.origin + url.pathname).replace(/\/+$/, '');
}

/** `feedUrl` is in its normal form. */
export function isUrlWithinUpdateFeed(url: URL | string, feedUrl: string): boolean {
  try {
    const base = new URL(`${feedUrl}/`);
    const { username, password, hash, origin, pathname } = new URL(url);
    const path = decodeURIComponent(pathname);
    // A server that decodes once more, or takes a backslash for a slash, would leave the folder.
    if (/%(2e|2f|5c)|\\/i.test(path) || path.split('/').some((part) => part === '.' || part === '..')) return false;
    return (
      !username && !password && !hash && origin === base.origin && path.startsWith(decodeURIComponent(base.pathname))
    );
  } catch {
    // What cannot be parsed or decoded lies nowhere.
    return false;
  }
}

/** A manifest names its files relative to the feed, or by their whole address. */
export function resolveUpdateAssetUrl(file: string, feedUrl: string): string {
  return URL.parse(file, `${feedUrl}/`)?.href ?? file;
}

export function isOnLoopback({ hostname }: URL): boolean {
  return LOOPBACK_HOSTS.includes(hostname);
}
