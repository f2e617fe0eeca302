import { SECRET_MASK } from '../../../common/secret-mask.ts';
import { ApiError } from '../../base/errors.ts';
import { replaceNamedInAddress } from '../../base/secrets/inline-secrets.ts';
import { isMasked, maskSecret } from '../../base/secrets/service.ts';

/** Puts the stored key in the place of each mask. The user may have added, removed or moved lines. */
export function restoreKeys(offered: readonly string[], readStored: () => readonly string[]): string[] {
  const unclaimed = offered.some(isMasked) ? [...readStored()] : [];
  return offered.flatMap((key) => {
    // What was typed right before a mask is no key either.
    if (!key.includes(SECRET_MASK)) return key;
    const index = unclaimed.findIndex((stored) => maskSecret(stored) === key);
    if (index < 0) throw new ApiError('BAD_REQUEST', 'No such key is saved for this address. Enter the API key again.');
    return unclaimed.splice(index, 1);
  });
}

/** An address may hold a key too, as in "?key=…". `secrets` has its parts by name. */
export function splitAddress(url: string): { masked: string; secrets: Record<string, string> } {
  const secrets: Record<string, string> = {};
  const masked = replaceNamedInAddress(url, (value, name) => {
    secrets[name] = value;
    return maskSecret(value);
  });
  return { masked, secrets };
}

export function restoreAddress(url: string, readStored: () => Record<string, string> | undefined): string {
  return replaceNamedInAddress(url, (value, name) => {
    if (!isMasked(value)) return value;
    const stored = readStored()?.[name];
    if (stored === undefined) throw new ApiError('BAD_REQUEST', 'A part of the address is hidden. Enter it again.');
    return stored;
  });
}
