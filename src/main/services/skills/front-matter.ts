import { parse, stringify } from 'yaml';
import { z } from 'zod';
import { MAX_FRONT_MATTER_LENGTH } from '../../../common/records/skill.ts';
import type { MarketSkill } from '../../../common/records/skill-market.ts';
import { MarketError } from './error.ts';

const BLOCK = /^\uFEFF?---\r?\n(.*?)\r?\n---(?:\r?\n|$)/s;
const OPENING = /^\uFEFF?---(?:\r?\n|$)/;

const namedSchema = z.object({ name: z.string().min(1).max(160) });

/** The name that a published SKILL.md will be installed under, and its bytes: with front matter, if it had none. */
export function withFrontMatter(published: Buffer, skill: MarketSkill): { name: string; bytes: Buffer } {
  const text = published.toString();
  const block = BLOCK.exec(text)?.[1];
  // Not the library's "json" schema, which refuses every text without quotes.
  if (block !== undefined) {
    if (block.length > MAX_FRONT_MATTER_LENGTH) throw new MarketError('invalid');
    // The parser's search for a key that stands twice takes as long as the number of keys squared.
    return { name: namedSchema.parse(parse(block, { uniqueKeys: false })).name, bytes: published };
  }
  if (OPENING.test(text)) throw new MarketError('invalid');
  const fields = stringify({ name: skill.slug, description: skill.summary || skill.name });
  return { name: skill.slug, bytes: Buffer.from(`---\n${fields}---\n${text}`) };
}
