/*
 * Splits each route's path at its slashes once, sorts the results so that fixed segments come
 * before parameters, and returns the lookup that the server calls for each request. The first
 * pattern with the right method and fitting segments wins. Parameters are decoded only after that,
 * so a broken escape is an error only on a route that matched.
 */
import { ApiError } from '../errors.ts';
import type { Route } from './route.ts';

export interface RouteMatch {
  route: Route;
  params: Record<string, string>;
}

export function createRouter(routes: readonly Route[]): (method: string, pathname: string) => RouteMatch | undefined {
  const patterns = routes
    .map((route) => ({ route, segments: route.path.split('/') }))
    .sort((a, b) => rankOf(a.segments) - rankOf(b.segments));

  return (method, pathname) => {
    const segments = pathname.split('/');
    const pattern = patterns.find((each) => each.route.method === method && fits(each.segments, segments));
    return pattern && { route: pattern.route, params: readParams(pattern.segments, segments) };
  };
}

// Sorting by this puts the pattern first that is fixed at the first place where two differ.
function rankOf(pattern: readonly string[]): number {
  // Reads parameters as binary digits: /users/me gives 0, /users/:id 1 and /:kind/me 2.
  return pattern.reduce((rank, segment) => rank * 2 + Number(isParam(segment)), 0);
}

function fits(pattern: readonly string[], segments: readonly string[]): boolean {
  return (
    pattern.length === segments.length &&
    pattern.every((part, index) => (isParam(part) ? segments[index] !== '' : part === segments[index]))
  );
}

function readParams(pattern: readonly string[], segments: readonly string[]): Record<string, string> {
  const params: Record<string, string> = {};
  for (const [index, part] of pattern.entries()) {
    if (!isParam(part)) continue;
    try {
      // Decoded after the split, so an escaped slash (%2F) stays inside its value.
      params[part.slice(1)] = decodeURIComponent(segments[index] ?? '');
    } catch (cause) {
      throw new ApiError('BAD_REQUEST', 'The path is not properly encoded', { cause });
    }
  }
  return params;
}

function isParam(segment: string): boolean {
  return segment.startsWith(':');
}
