import { z } from 'zod';
import { limitAnswers } from '../../../common/limited-fetch.ts';
import {
  API_VERSIONS,
  type ApiFamily,
  baseUrlOf,
  familyOf,
  type ProviderAddress,
  withoutVersion,
} from '../../../common/models/protocols.ts';
import { findReason, isPage } from '../../../common/models/refusal.ts';
import type { ModelList, ProtocolDetection } from '../../../common/records/provider.ts';
import { parseJson, rootMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { withoutSecrets } from '../../base/secrets/service.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const REQUEST_PATH = /\/(chat\/completions|responses|messages|models(\/[^/]+)?)\/?(\?.*)?$/;

type Listing =
  | { kind: 'listed'; models: string[]; family: ApiFamily }
  | { kind: 'refused' | 'unreachable' | 'not-a-list'; message: string };

const idListSchema = z.object({ data: z.array(z.object({ id: z.string(), type: z.unknown().optional() })) });
const geminiListSchema = z.object({ models: z.array(z.object({ name: z.string() })) });

/** Asks the provider which models it has. `shouldFix` also tries the addresses that people commonly mean. */
export async function fetchModels(
  provider: ProviderAddress,
  keys: readonly string[],
  shouldFix: boolean,
  signal: AbortSignal,
): Promise<ModelList> {
  const family = familyOf(provider.platform);
  const given = requireBaseUrl(provider, family);
  const base = provider.is_full_url ? given.replace(REQUEST_PATH, '') : given;

  const listing = await listWithAnyKey(family, base, keys, signal);
  if (listing.kind === 'listed') return { models: listing.models };
  let { message } = listing;
  if (shouldFix && !provider.is_full_url && listing.kind === 'not-a-list') {
    for (const nearby of nearbyAddresses(base, family).filter((address) => address !== base)) {
      const other = await listWithAnyKey(family, nearby, keys, signal);
      if (other.kind === 'listed') return { models: other.models, fixed_base_url: nearby };
      if (other.kind === 'refused') message = other.message;
    }
  }
  throw new ApiError('BAD_GATEWAY', message);
}

/** Finds out which protocol the address speaks, and how many of the keys it takes. */
export async function detectProtocol(
  baseUrl: string,
  keys: readonly string[],
  signal: AbortSignal,
): Promise<ProtocolDetection> {
  const given = requireBaseUrl({ platform: 'custom', base_url: baseUrl }, 'openai');
  let refusal: string | undefined;
  for (const family of ['openai', 'anthropic', 'gemini'] as const) {
    for (const base of nearbyAddresses(given, family)) {
      const listings = await Promise.all(orNoKey(keys).map((key) => list(family, base, key, signal)));
      const accepted = listings.filter((listing) => listing.kind === 'listed');
      if (accepted[0]) return { protocol: accepted[0].family, keys: countKeys(keys, accepted.length) };
      const [first] = listings;
      if (first?.kind === 'unreachable') return { error: first.message };
      if (first?.kind === 'refused') refusal ??= first.message;
    }
  }
  return refusal ? { error: refusal, keys: countKeys(keys, 0) } : { error: 'The address lists no models' };
}

function countKeys(keys: readonly string[], accepted: number): ProtocolDetection['keys'] {
  return keys.length > 0 ? { total: keys.length, valid: accepted, invalid: keys.length - accepted } : undefined;
}

function requireBaseUrl(provider: ProviderAddress, family: ApiFamily): string {
  const base = baseUrlOf(provider, family);
  if (!base) throw new ApiError('BAD_REQUEST', 'The base URL must be an http or https address');
  return base;
}

// All of them are on the server that the user named, so a key goes nowhere else.
function nearbyAddresses(base: string, family: ApiFamily): string[] {
  const { origin, pathname } = new URL(base);
  const trimmed = origin + pathname.replace(REQUEST_PATH, '').replace(/\/+$/, '');
  const version = API_VERSIONS[family];
  return [...new Set([trimmed, `${withoutVersion(trimmed)}/${version}`, `${origin}/${version}`, `${origin}/api/v1`])];
}

function orNoKey(keys: readonly string[]): readonly string[] {
  return keys.length > 0 ? keys : [''];
}

async function listWithAnyKey(
  family: ApiFamily,
  base: string,
  keys: readonly string[],
  signal: AbortSignal,
): Promise<Listing> {
  const [key = '', ...others] = keys;
  const listing = await list(family, base, key, signal);
  return listing.kind === 'refused' && others.length > 0 ? listWithAnyKey(family, base, others, signal) : listing;
}

async function list(family: ApiFamily, base: string, key: string, signal: AbortSignal): Promise<Listing> {
  const { query, headers } = requestOf(family, key);
  const toUnreachable = (reason: string): Listing => ({
    kind: 'unreachable',
    message: withoutSecrets(`Cannot reach ${base}: ${reason}`, [key]),
  });
  let response: Response;
  let answer: string;
  try {
    response = await limitAnswers()(`${base}/models${query}`, {
      headers,
      // Following a redirect would hand the key to a server that the user never named.
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
    });
    answer = await response.text();
  } catch (error) {
    return toUnreachable(rootMessage(error));
  }

  const body = parseJson(answer);
  const listing = response.ok ? readListing(body) : undefined;
  if (listing) return listing;
  if (response.status === 403 && isPage(answer)) return toUnreachable(findReason(answer) ?? 'Forbidden');
  const said = findReason(body) ?? `${base} lists no models`;
  const message = withoutSecrets(`${said} (HTTP ${response.status})`, [key]);
  // Google answers a wrong key with 400.
  const isRefused = response.status === 401 || response.status === 403 || /api key/i.test(said);
  return { kind: isRefused ? 'refused' : 'not-a-list', message };
}

function requestOf(family: ApiFamily, key: string): { query: string; headers: Record<string, string> } {
  switch (family) {
    case 'openai':
      return { query: '', headers: key ? { authorization: `Bearer ${key}` } : {} };
    case 'anthropic':
      return { query: '?limit=1000', headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01' } };
    case 'gemini':
      return { query: '?pageSize=1000', headers: { 'x-goog-api-key': key } };
  }
}

function readListing(body: unknown): Listing | undefined {
  const entries = idListSchema.safeParse(body).data?.data;
  if (entries) {
    const family = entries[0]?.type === 'model' ? 'anthropic' : 'openai';
    return { kind: 'listed', family, models: [...new Set(entries.map((entry) => entry.id))] };
  }
  const named = geminiListSchema.safeParse(body).data?.models;
  return named && { kind: 'listed', family: 'gemini', models: named.map(({ name }) => name.replace(/^models\//, '')) };
}
