import { ApiError } from '../errors.ts';
import { isMasked, maskSecret, type Secrets } from '../secrets/service.ts';
import type { SealedValues } from './store.ts';

/** A mask keeps what `former` holds under that name. */
export function sealVariables(
  secrets: Secrets,
  values: Record<string, string>,
  former: SealedValues = {},
): SealedValues {
  return mapValues(values, (value, name) => {
    if (!isMasked(value)) return { mask: maskSecret(value), sealed: secrets.seal(value) };
    const kept = former[name];
    if (!kept) throw new ApiError('BAD_REQUEST', `No value is saved for ${name}. Enter it again.`);
    return kept;
  });
}

export function openVariables(secrets: Secrets, values: SealedValues = {}): Record<string, string> {
  return mapValues(values, ({ sealed }) => secrets.open(sealed));
}

export function maskVariables(values: SealedValues = {}): Record<string, string> {
  return mapValues(values, ({ mask }) => mask);
}

function mapValues<From, To>(values: Record<string, From>, map: (value: From, name: string) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, map(value, name)]));
}
