import type { ModelProvider } from '../records/provider.ts';
import { parseUrl } from '../values.ts';

/** The three ways in which providers are spoken to. */
export type ApiFamily = 'openai' | 'anthropic' | 'gemini';

export type ModelProtocol = 'openai-compatible' | 'openai-chat' | 'openai-responses' | 'anthropic' | 'gemini';

export type ProviderAddress = Pick<ModelProvider, 'platform' | 'base_url' | 'is_full_url'>;

export const API_VERSIONS: Record<ApiFamily, string> = { openai: 'v1', anthropic: 'v1', gemini: 'v1beta' };

const OPENAI_ORIGIN = 'https://api.openai.com';

const PLATFORM_ADDRESSES = new Map([
  ['openai', `${OPENAI_ORIGIN}/v1`],
  ['anthropic', 'https://api.anthropic.com/v1'],
  ['gemini', 'https://generativelanguage.googleapis.com/v1beta'],
]);

export function familyOf(platformOrProtocol: string): ApiFamily {
  return platformOrProtocol === 'anthropic' || platformOrProtocol === 'gemini' ? platformOrProtocol : 'openai';
}

/** The entered address, else the platform's own; nothing when that is no web address. */
export function addressOf({ platform, base_url }: ProviderAddress): URL | undefined {
  const url = parseUrl(base_url.trim() || (PLATFORM_ADDRESSES.get(platform) ?? ''));
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
}

export function isSameServer(a: ProviderAddress, b: ProviderAddress): boolean {
  return addressOf(a)?.origin === addressOf(b)?.origin;
}

/** The address to which request paths are appended. */
export function baseUrlOf(provider: ProviderAddress, family: ApiFamily): string | undefined {
  const url = addressOf(provider);
  if (!url || provider.is_full_url) return url?.href;
  const base = url.href.replace(/\/+$/, '');
  // A gateway serves every family below one root, whichever version path the user entered.
  if (provider.platform === 'new-api') return `${withoutVersion(base)}/${API_VERSIONS[family]}`;
  // Anthropic and Google publish their addresses without the version; OpenAI-like services differ too much to guess.
  const needsVersion = family !== 'openai' || url.origin === OPENAI_ORIGIN;
  return needsVersion && base === withoutVersion(base) ? `${base}/${API_VERSIONS[family]}` : base;
}

export function withoutVersion(base: string): string {
  return base.replace(/\/v\d+(alpha|beta)?$/, '');
}

export function protocolOf(provider: ModelProvider, model: string): ModelProtocol {
  const family = familyOfModel(provider, model);
  if (family !== 'openai') return family;
  const mode = provider.model_settings?.[model]?.openai_api_mode;
  if (mode === 'responses') return 'openai-responses';
  if (addressOf(provider)?.origin !== OPENAI_ORIGIN) return 'openai-compatible';
  // Newer models think and use tools only over the Responses API. A full address is that of the older one.
  return mode === 'chat_completions' || provider.is_full_url ? 'openai-chat' : 'openai-responses';
}

export function familyOfModel(provider: ModelProvider, model: string): ApiFamily {
  return familyOf(provider.model_protocols?.[model] ?? provider.platform);
}

/** One key a line; older records separate them by commas. */
export function splitKeys(text: string): string[] {
  return text
    .split(/[\n,]/)
    .map((key) => key.trim())
    .filter(Boolean);
}
