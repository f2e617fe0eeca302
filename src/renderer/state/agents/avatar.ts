/*
 * Sorts an avatar text into image, emoji or fallback and shapes the result for a logo. The order
 * of the checks matters: the app's icon first, then the refused paths, then the form of the
 * resolved address. Any other text counts as an emoji, even a word such as `robot`.
 */
import { APP_ICON_URL, resolveAssetUrl } from '../../base/platform/asset-url.ts';

export type AvatarValue = { kind: 'image' | 'emoji'; value: string } | { kind: 'fallback' };

export interface LogoFields {
  /** An address or an emoji; empty for the fallback. */
  logo: string;
  isEmoji: boolean;
  isFallback?: boolean;
}

/**
 * The optional slash also catches a drive path cut from a URL, such as `/C:/a.png`.
 */
const LOCAL_PATH = /^(file:\/\/|\/?[A-Za-z]:[\\/]|\/(Users|home|var|tmp|private|Volumes|mnt)\/)/;
const IMAGE_ADDRESS = /\.(svg|png|jpe?g|webp|gif)$|^(https?:\/\/|data:|\/)/i;

export function isLocalFilesystemPath(text: string): boolean {
  return LOCAL_PATH.test(text);
}

export function isBackendAssetPath(text: string): boolean {
  return text.startsWith('/api/') || text.startsWith('/assets/');
}

/** A window never loads a local file as an avatar. */
export function classifyAvatarValue(avatar: string | null | undefined): AvatarValue {
  const text = avatar?.trim();
  // What was classified once may come here again.
  if (text === APP_ICON_URL) return { kind: 'image', value: text };
  // `/etc/a.png` matches no local pattern, but is refused because only backend assets may start
  // with a slash.
  if (!text || isLocalFilesystemPath(text) || (text.startsWith('/') && !isBackendAssetPath(text))) {
    return { kind: 'fallback' };
  }
  const address = resolveAssetUrl(text);
  return IMAGE_ADDRESS.test(address) ? { kind: 'image', value: address } : { kind: 'emoji', value: text };
}

export function avatarToLogo(text: string | null | undefined): LogoFields {
  const avatar = classifyAvatarValue(text);
  if (avatar.kind === 'fallback') return { logo: '', isEmoji: false, isFallback: true };
  return { logo: avatar.value, isEmoji: avatar.kind === 'emoji' };
}
