import type { ModelProvider } from '../records/provider.ts';

/** Providers do not tell what their models can do, so the names decide. */

const CAPABILITY_PATTERNS = {
  text: /gpt|claude|gemini|qwen|llama|mistral|deepseek/i,
  vision:
    /4o|gpt-(4\.1|[5-9])|claude-(?!v?[12]|instant)|gemini-.*-pro|gemini-.*-flash|gemini-2\.0|qwen-vl|llava|vision/i,
  function_calling: /gpt-4|claude-3|gemini|qwen|deepseek/i,
  image_generation: /flux|diffusion|stabilityai|sd-|dall|cogview|janus|midjourney|mj-|imagen/i,
  web_search: /search|perplexity/i,
  reasoning: /o1-|reasoning|think/i,
  embedding: /^text-|embed|bge-|e5-|LLM2Vec|retrieval|uae-|gte-|jina-clip|jina-embeddings|voyage-/i,
  rerank: /rerank|re-rank|retrieval|retriever/i,
  excludeFromPrimary: /dall-e|flux|stable-diffusion|midjourney|image|embed|rerank/i,
};

export type ModelCapability = keyof typeof CAPABILITY_PATTERNS;

const CAPABILITY_EXCLUSIONS: Partial<Record<ModelCapability, RegExp>> = {
  vision: /embed|rerank|dall-e|flux|stable-diffusion/i,
  function_calling: /aqa|imagen|o1-mini|o1-preview|gemini-1|dall-e|embed|rerank/i,
};

type WithModels = Pick<ModelProvider, 'models' | 'model_enabled'>;

// Loaded records are never changed in place, and one of them may list hundreds of models.
const primaryModels = new WeakMap<WithModels, string[]>();

export function getBaseModelName(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9./]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** Nothing when the name gives no verdict. */
export function hasSpecificModelCapability(model: string, capability: ModelCapability): boolean | undefined {
  const name = getBaseModelName(model);
  if (CAPABILITY_EXCLUSIONS[capability]?.test(name)) return false;
  return CAPABILITY_PATTERNS[capability].test(name) || undefined;
}

export type Effort = 'auto' | 'low' | 'medium' | 'high' | 'xhigh';

/** The efforts that a model by OpenAI takes, if any. Newer models take those of the ones before them. */
export function effortsOf(model: string): Effort[] {
  if (!/^(gpt-[5-9]|o[134](-|$))/i.test(model)) return [];
  return ['auto', 'low', 'medium', 'high', ...(/^gpt-(5\.[2-9]|[6-9])/i.test(model) ? ['xhigh' as const] : [])];
}

/** The enabled models that are fit for a chat with tools. */
export function getPrimaryModels(provider: WithModels): string[] {
  const models =
    primaryModels.get(provider) ??
    provider.models.filter(
      (model) =>
        provider.model_enabled?.[model] !== false &&
        hasSpecificModelCapability(model, 'function_calling') !== false &&
        !hasSpecificModelCapability(model, 'excludeFromPrimary'),
    );
  primaryModels.set(provider, models);
  return models;
}

export function hasPrimaryModels(provider: WithModels): boolean {
  return getPrimaryModels(provider).length > 0;
}

/** The providers that can serve a chat. */
export function selectChatProviders(providers: readonly ModelProvider[]): ModelProvider[] {
  return providers.filter((provider) => provider.enabled !== false && hasPrimaryModels(provider));
}
