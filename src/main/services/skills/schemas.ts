/*
 * Holds the shapes that requests and registry answers must have, and brings items of both
 * registries to one form. The item schema is strict about the slug and lenient about the fields
 * that only some answers carry; normalize then picks the first usable one. File lists are also
 * judged as a whole, since duplicates and totals cannot be seen in a single entry.
 */
import { z } from 'zod';
import { isPortableName } from '../../../common/portable-name.ts';
import { SKILL_LIMITS } from '../../../common/records/skill.ts';
import {
  MARKET_SOURCES,
  type MarketFile,
  type MarketSkill,
  type MarketSource,
} from '../../../common/records/skill-market.ts';
import { MarketError } from './error.ts';

export const SKILL_FILE = 'SKILL.md';

const source = z.enum(MARKET_SOURCES);
/**
 * The first character must be a letter or digit and slashes are not allowed, so ../pdf fails. The
 * service uses the slug as a folder name.
 */
const slug = z.string().regex(/^[a-zA-Z0-9][\w.-]{0,159}$/);
const text = z.string().nullish();
const counts = { downloads: z.number().nullish(), stars: z.number().nullish() };
const latestVersion = z.object({ version: z.string() }).nullish();

export const identitySchema = z.object({ source, slug, owner: slug.optional() });

export const marketListRequestSchema = z.object({
  source,
  query: z.string().max(200).optional(),
  cursor: z.string().max(4096).optional(),
});

export const itemSchema = z.object({
  slug,
  ownerHandle: text,
  ownerName: text,
  owner: z.object({ handle: text }).nullish(),
  name: text,
  displayName: text,
  summary: text,
  description: text,
  description_zh: text,
  version: text,
  ...counts,
  topics: z.array(z.string()).nullish(),
  subCategories: z.array(z.object({ name: text })).nullish(),
  iconUrl: text,
  verified: z.boolean().nullish(),
  stats: z.object(counts).nullish(),
  latestVersion,
});

export const recordSchema = z.object({ skill: itemSchema, latestVersion });

const filesSchema = z
  .array(z.object({ path: z.string().max(500), size: z.int().min(0), sha256: z.string().regex(/^[\da-f]{64}$/i) }))
  .min(1)
  .max(300);

/**
 * Texts are chosen with ||, which passes over empty ones too. Counts are chosen with ??, so a real
 * 0 in stats is kept.
 */
export function normalize(source: MarketSource, item: z.infer<typeof itemSchema>): MarketSkill {
  return {
    source,
    slug: item.slug,
    owner: item.ownerHandle || item.ownerName || item.owner?.handle || undefined,
    name: item.name || item.displayName || item.slug,
    summary: item.description_zh || item.summary || item.description || '',
    version: item.latestVersion?.version || item.version || undefined,
    downloads: item.stats?.downloads ?? item.downloads ?? 0,
    stars: item.stats?.stars ?? item.stars ?? 0,
    tags: item.topics ?? item.subCategories?.flatMap(({ name }) => name || []) ?? [],
    iconUrl: item.iconUrl || undefined,
    verified: item.verified === true,
  };
}

export function validateMarketFiles(raw: unknown): MarketFile[] {
  const files = filesSchema.parse(raw);
  // A path such as /a or a//b yields an empty part when split, and each part has to be a portable
  // name. Paths are compared in small letters because some file systems would put SKILL.md and
  // skill.MD in the same place.
  const isSound =
    files.every(({ path, size }) => path.split('/').every(isPortableName) && size <= SKILL_LIMITS.max_file_bytes) &&
    new Set(files.map(({ path }) => path.toLowerCase())).size === files.length &&
    files.reduce((sum, { size }) => sum + size, 0) <= SKILL_LIMITS.max_total_bytes &&
    files.some(({ path }) => path === SKILL_FILE);
  if (!isSound) throw new MarketError('invalid');
  return files;
}
