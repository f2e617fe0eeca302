import coerce from 'semver/functions/coerce.js';
import gt from 'semver/functions/gt.js';
import prerelease from 'semver/functions/prerelease.js';
import valid from 'semver/functions/valid.js';

/** The canonical text of a semantic version; nothing for any other text. */
export function parseVersion(text: string): string | undefined {
  return valid(text) ?? undefined;
}

/** Also reads what only resembles a version: "v2.3" is 2.3.0. */
export function coerceVersion(text: string): string | undefined {
  return parseVersion(text) ?? coerce(text)?.version;
}

/** False when either side cannot be read. */
export function isNewerVersion(candidate: string, current: string, read = parseVersion): boolean {
  const [one, other] = [read(candidate), read(current)];
  return one !== undefined && other !== undefined && gt(one, other);
}

export function isPrerelease(version: string): boolean {
  return prerelease(version) !== null;
}
