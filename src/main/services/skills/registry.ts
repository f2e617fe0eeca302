/*
 * Lists skills and fetches their manifests and files from two registries whose answers differ in
 * shape, and gives both the same form. Answers in JSON pass a schema before their fields are used,
 * and files are checked against the size and hash in the manifest. The readFile that a manifest
 * returns is bound to its identity and version, so a caller needs the manifest first and then
 * reads files of that same version.
 */
import { hash } from 'node:crypto';
import { z } from 'zod';
import { SKILL_LIMITS } from '../../../common/records/skill.ts';
import type { MarketFile, MarketIdentity, MarketListPage, MarketSource } from '../../../common/records/skill-market.ts';
import { fetchMarketBytes } from './download.ts';
import { MarketError } from './error.ts';
import {
  identitySchema,
  itemSchema,
  marketListRequestSchema,
  normalize,
  recordSchema,
  validateMarketFiles,
} from './schemas.ts';
import type { MarketSettings } from './settings.ts';

const PAGE_SIZE = 24;

type Query = Record<string, string | number | undefined>;

const items = z.array(itemSchema);
const pageNumberSchema = z.int().min(1).max(10_000);
/**
 * An answer with a code other than 0 fails the parse, even if its HTTP status was a success.
 */
const skillhubPageSchema = z.object({ code: z.literal(0), data: z.object({ skills: items, total: z.number() }) });
/**
 * Searching is answered in results and browsing in items, so both are optional here, and list
 * checks that the one it needs is there.
 */
const clawhubPageSchema = z.object({
  items: items.optional(),
  results: items.optional(),
  nextCursor: z.string().nullish(),
});
const fileListSchema = z.object({ files: z.unknown() });

/** Speaks to the two registries, and believes nothing that they say unchecked. */
export function createRegistryClient(settings: MarketSettings) {
  function addressOf(source: MarketSource, path: string, query: Query): URL {
    const base = settings.bases[source];
    if (!base) throw new MarketError('unconfigured');
    const url = new URL(path, base);
    // Empty values are skipped, so a missing owner or cursor leaves no parameter behind.
    for (const [name, value] of Object.entries(query)) if (value) url.searchParams.set(name, String(value));
    return url;
  }

  const endpoint = ({ source, slug, owner }: MarketIdentity, suffix = '', query: Query = {}) =>
    addressOf(source, `/api/v1/skills/${encodeURIComponent(slug)}${suffix}`, { owner, ...query });

  const json = async (url: URL): Promise<unknown> =>
    JSON.parse(new TextDecoder().decode(await fetchMarketBytes(settings, url)));

  async function list(request: unknown): Promise<MarketListPage> {
    const { source, query, cursor } = marketListRequestSchema.parse(request);
    if (source === 'skillhub') {
      // For this source the cursor is a page number as text. Text that is no number becomes NaN,
      // which the schema refuses.
      const page = pageNumberSchema.parse(cursor ? Number(cursor) : 1);
      const url = addressOf(source, '/api/skills', { page, pageSize: PAGE_SIZE, keyword: query });
      const { skills, total } = skillhubPageSchema.parse(await json(url)).data;
      // With 25 skills, page 1 covers 24 and names "2" as the next cursor; page 2 would cover 48,
      // so the list ends.
      const next = page * PAGE_SIZE < total ? String(page + 1) : undefined;
      return { items: skills.map((item) => normalize(source, item)), cursor: next };
    }
    const url = query
      ? addressOf(source, '/api/v1/search', { limit: PAGE_SIZE, q: query })
      : addressOf(source, '/api/v1/skills', { limit: PAGE_SIZE, sort: 'downloads', cursor });
    const page = clawhubPageSchema.parse(await json(url));
    const found = query ? page.results : page.items;
    if (!found) throw new MarketError('invalid');
    return { items: found.map((item) => normalize(source, item)), cursor: page.nextCursor || undefined };
  }

  async function manifest(request: unknown) {
    const identity = identitySchema.parse(request);
    const record = recordSchema.parse(await json(endpoint(identity)));
    const listed = normalize(identity.source, record.skill);
    const version = record.latestVersion?.version || listed.version;
    // The record must be about the skill that was asked for, and without a version the files could
    // not be addressed.
    if (listed.slug !== identity.slug || !version) throw new MarketError('invalid');

    const isSkillhub = identity.source === 'skillhub';
    const answer = await json(endpoint(identity, isSkillhub ? '/files' : `/versions/${encodeURIComponent(version)}`));
    // One source puts the files at the top of its answer, the other inside version.
    const { files } = isSkillhub
      ? fileListSchema.parse(answer)
      : z.object({ version: fileListSchema }).parse(answer).version;
    return {
      skill: { ...listed, owner: identity.owner ?? listed.owner, version },
      files: validateMarketFiles(files),
      readFile: (file: MarketFile) => readFile(identity, version, file),
    };
  }

  async function readFile(identity: MarketIdentity, version: string, { path, size, sha256 }: MarketFile) {
    // One byte above the listed size is enough to notice a longer file. For a size of 3 the cap is
    // 4: a fourth byte fails the length check below, and a fifth ends the download.
    const capBytes = Math.min(SKILL_LIMITS.max_file_bytes, size + 1);
    const bytes = await fetchMarketBytes(settings, endpoint(identity, '/file', { path, version }), capBytes);
    // The schema lets a hash be written in capitals, while the computed one is in small letters.
    if (bytes.length !== size || hash('sha256', bytes) !== sha256.toLowerCase()) throw new MarketError('invalid');
    return bytes;
  }

  return { list, manifest };
}
