import type { ModelProvider, ModelProviderDraft } from '../../../../common/records/provider.ts';
import { parseUrl } from '../../../../common/values.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { keepModels } from './model-changes.ts';

export type ProviderForm = Required<
  Pick<ModelProvider, 'platform' | 'name' | 'base_url' | 'is_full_url' | 'api_key' | 'models'>
>;

/** Keys of texts, by field. */
export type ProviderFormErrors = Partial<Record<'base_url' | 'api_key' | 'models', string>>;

interface Platform {
  id: string;
  /** A maker's name, which is the same in every language, or else the key of a text. */
  name: string | { key: string };
  /** Serves when the user enters none. */
  address?: string;
}

export const PLATFORMS: readonly Platform[] = [
  { id: 'openai', name: 'OpenAI', address: 'https://api.openai.com/v1' },
  { id: 'anthropic', name: 'Anthropic', address: 'https://api.anthropic.com' },
  { id: 'gemini', name: 'Gemini', address: 'https://generativelanguage.googleapis.com' },
  { id: 'custom', name: { key: 'settings.customOpenAI' } },
  { id: 'new-api', name: { key: 'settings.platformNewApi' } },
];

export const EMPTY_PROVIDER_FORM: ProviderForm = {
  platform: 'openai',
  name: '',
  base_url: '',
  is_full_url: false,
  api_key: '',
  models: [],
};

export function toProviderForm(provider: ModelProvider): ProviderForm {
  const { platform, name, base_url, is_full_url = false, api_key, models } = provider;
  return { platform, name, base_url, is_full_url, api_key, models };
}

/** Former installations bring platforms that we do not know; those go by their stored value. */
export function getPlatformName(platform: string): string {
  const name = findPlatform(platform)?.name ?? platform;
  return typeof name === 'string' ? name : i18n.t(name.key);
}

export function getPlatformAddress(platform: string): string | undefined {
  return findPlatform(platform)?.address;
}

/**
 * Also at blanks, which is what a one-line field makes of pasted line breaks. Keys that were copied from a page may hold
 * characters that nobody sees, and no request could carry them.
 */
export function splitKeys(text: string): string[] {
  return text
    .replace(/\p{Cf}/gu, '')
    .split(/[\s,]+/)
    .filter(Boolean);
}

/** A server on the user's own machine often takes no key; so may one of a platform that we do not know. */
export function isKeyOptional(platform: string): boolean {
  return platform === 'custom' || !findPlatform(platform);
}

/** What must be mended before the provider can be asked for its models. */
export function findAccessErrors(form: ProviderForm): ProviderFormErrors {
  const errors: ProviderFormErrors = {};
  const address = form.base_url.trim() || getPlatformAddress(form.platform);
  if (!address) errors.base_url = 'settings.pleaseEnterBaseUrl';
  else if (!/^https?:$/.test(parseUrl(address)?.protocol ?? ''))
    errors.base_url = 'settings.speechToTextBaseUrlInvalid';
  if (!isKeyOptional(form.platform) && splitKeys(form.api_key).length === 0) {
    errors.api_key = 'settings.pleaseEnterApiKey';
  }
  return errors;
}

export function findFormErrors(form: ProviderForm): ProviderFormErrors {
  const hasModels = form.models.some((model) => model.trim());
  return { ...findAccessErrors(form), ...(!hasModels && { models: 'settings.addModelPlaceholder' }) };
}

/** The name of a provider that the user did not name. */
export function suggestName({ platform, base_url }: ProviderForm): string {
  return parseUrl(base_url.trim())?.host || getPlatformName(platform);
}

/** The fields that say where the provider is and who asks. */
export function toAccess({ platform, base_url, is_full_url = false, api_key }: ProviderForm | ModelProvider) {
  return { platform, base_url: base_url.trim(), is_full_url, api_key: splitKeys(api_key).join('\n') };
}

export function toProviderDraft(form: ProviderForm): ModelProviderDraft & ProviderForm {
  const models = [...new Set(form.models.map((model) => model.trim()).filter(Boolean))];
  return { ...toAccess(form), name: form.name.trim() || suggestName(form), models };
}

/**
 * Only what the person has changed since the dialog `opened`: another window may have changed the rest. A key belongs to
 * its address, so the two go together. Checks that were made with others say nothing about them.
 */
export function toProviderChanges(
  form: ProviderForm,
  opened: ModelProvider,
  saved: ModelProvider,
): Partial<ModelProvider> {
  const { name, models } = toProviderDraft(form);
  const isSameAccess = JSON.stringify(toAccess(form)) === JSON.stringify(toAccess(opened));
  const added = models.filter((model) => !opened.models.includes(model));
  const kept = saved.models.filter((model) => models.includes(model) || !opened.models.includes(model));
  return {
    ...(name !== opened.name && { name }),
    ...keepModels(saved, [...new Set([...kept, ...added])]),
    ...(!isSameAccess && { ...toAccess(form), model_health: {} }),
  };
}

function findPlatform(platform: string): Platform | undefined {
  return PLATFORMS.find(({ id }) => id === platform);
}
