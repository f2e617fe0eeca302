import { isRecord } from '../values.ts';

export const APP_DISPLAY_NAME = 'Orvel Rure';

const BRAND_AVATAR = '/api/assets/logos/brand/kest.svg';
const BRAND_ASSISTANT_ID = 'kestui-assistant';
const BRAND_ASSISTANT_NAMES: readonly unknown[] = ['Kest CLI', 'KestUi Assistant'];

// The address comes first and is captured, so that a name inside it is left alone.
const ADDRESS_OR_BRAND =
  /(https?:\/\/[^\s<>"')]*)|Kest\s*CLI|(?:KestUi|orvel rure)(?:\s*(?:管家|助手|Assistant|Butler))?|Kest(?:Core|rix|Hub|Pro)|\bKest\b/gi;

export const CATALOG_DISPLAY_FIELDS: ReadonlySet<string> = new Set([
  'name',
  'name_i18n',
  'description',
  'description_i18n',
  'display_name',
  'displayName',
  'agent_name',
  'label',
  'context',
  'context_i18n',
  'prompts',
  'prompts_i18n',
  'recommended',
  'recommended_i18n',
  'agent_status_message',
  'team_block_reason',
]);

/** Puts the product's name in place of the names of its inner parts. */
export function brandDisplayText(text: string): string {
  return text.replace(ADDRESS_OR_BRAND, (_match, address?: string) => address ?? APP_DISPLAY_NAME);
}

/** A copy of a catalogue of agents or assistants with its display texts branded. */
export function brandCatalogDisplay(value: unknown, isDisplayText = false): unknown {
  if (typeof value === 'string') return isDisplayText ? brandDisplayText(value) : value;
  if (Array.isArray(value)) return value.map((item) => brandCatalogDisplay(item, isDisplayText));
  if (!isRecord(value)) return value;

  const copy = Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      brandCatalogDisplay(item, isDisplayText || CATALOG_DISPLAY_FIELDS.has(key)),
    ]),
  );
  const isOurs = value.id === BRAND_ASSISTANT_ID || BRAND_ASSISTANT_NAMES.includes(value.name);
  return isOurs && 'avatar' in value ? { ...copy, avatar: BRAND_AVATAR } : copy;
}
