import { ApiError } from '../../base/errors.ts';
import { isMasked, maskSecret } from '../../base/secrets/service.ts';

/** Puts the stored key in the place of each mask. The user may have added, removed or moved lines. */
export function restoreKeys(offered: readonly string[], readStored: () => readonly string[]): string[] {
  const unclaimed = offered.some(isMasked) ? [...readStored()] : [];
  return offered.flatMap((key) => {
    if (!isMasked(key)) return key;
    const index = unclaimed.findIndex((stored) => maskSecret(stored) === key);
    if (index < 0) throw new ApiError('BAD_REQUEST', 'No such key is saved for this address. Enter the API key again.');
    return unclaimed.splice(index, 1);
  });
}
