/*
 * Tells pictures on the local disk from other avatars, and copies such a picture into the store
 * under an address that can be served.
 */
import { hash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { extname, isAbsolute } from 'node:path';
import { ApiError } from '../../base/errors.ts';
import { mediaTypeOf } from '../files/service.ts';
import type { AssistantStore } from './store.ts';

export const AVATARS_PATH = '/api/assistants/avatars';
const MAX_AVATAR_BYTES = 5 * 1024 * 1024;

/**
 * The app's own addresses begin with a slash too, hence the exception: `/home/me/a.png` is local,
 * `/api/assistants/avatars/a.png` is not, and neither is an emoji.
 */
export function isLocalAvatar(avatar: string): boolean {
  return isAbsolute(avatar) && !/^\/(api|assets)\//.test(avatar);
}

/** Windows cannot show a local path, so such a picture is copied and gets an address. Other avatars stay as they are. */
export function adoptAvatar(store: AssistantStore, avatar: string): string {
  if (!isLocalAvatar(avatar)) return avatar;
  const file = mediaTypeOf(avatar).startsWith('image/') ? statSync(avatar, { throwIfNoEntry: false }) : undefined;
  if (!file?.isFile()) throw new ApiError('BAD_REQUEST', `${avatar} is not an image file`);
  if (file.size > MAX_AVATAR_BYTES) throw new ApiError('PAYLOAD_TOO_LARGE', 'An avatar may be 5 MB at most');

  const bytes = readFileSync(avatar);
  // The name comes from the content, so the same picture picked twice gets the same address.
  const name = hash('sha256', bytes) + extname(avatar).toLowerCase();
  store.addAvatar(name, bytes);
  return `${AVATARS_PATH}/${name}`;
}
