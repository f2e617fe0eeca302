type QueryValue = string | number | true | null | undefined;
type Query = Record<string, QueryValue | readonly string[]>;

/** A path whose inserted values each stay one segment, so that no name can lead to another endpoint. */
export function path(literals: TemplateStringsArray, ...segments: string[]): string {
  return String.raw({ raw: literals }, ...segments.map(encodeSegment));
}

/** "?a=1&b=x%20y", or the empty text. Absent values are left out; a list repeats its key. */
export function uriQuery(query: Query): string {
  return withMark(toPairs(query).map(([key, value]) => `${key}=${encodeURIComponent(value)}`));
}

/** Like `uriQuery`, in form encoding: a blank becomes a plus sign. */
export function formQuery(query: Query): string {
  return withMark(toPairs(query).map((pair) => new URLSearchParams([pair]).toString()));
}

function encodeSegment(segment: string): string {
  // Encoding does not help against these: an address drops or climbs at them, also when they are escaped.
  if (!segment || segment === '.' || segment === '..') throw new Error(`"${segment}" cannot be part of a path`);
  return encodeURIComponent(segment);
}

function toPairs(query: Query): [string, string][] {
  return Object.entries(query).flatMap(([key, value]) =>
    [value ?? []].flat().map((item): [string, string] => [key, String(item)]),
  );
}

function withMark(parts: string[]): string {
  return parts.length > 0 ? `?${parts.join('&')}` : '';
}
