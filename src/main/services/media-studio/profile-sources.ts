import { getMediaPreset } from '../../../common/media-presets.ts';
import { hasSpecificModelCapability } from '../../../common/models/capabilities.ts';
import { baseUrlOf, familyOfModel, splitKeys } from '../../../common/models/protocols.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { isRecord } from '../../../common/values.ts';
import { readJsonFile } from '../../base/files/json-file.ts';

/** The image models of the user's model providers, where they speak the OpenAI protocol. */
export function findProfilesInProviders(providers: readonly ModelProvider[]): unknown[] {
  return providers.flatMap((provider) => {
    const baseUrl = baseUrlOf(provider, 'openai');
    const [apiKey] = splitKeys(provider.api_key);
    if (!provider.enabled || provider.is_full_url || !baseUrl || !apiKey) return [];
    return provider.models
      .filter((model) => isImageModel(model) && familyOfModel(provider, model) === 'openai')
      .map((model) => complete({ kind: 'image', model, baseUrl, apiKey }));
  });
}

/** A JSON list of profiles, of which `kind`, `model` and `baseUrl` are enough. */
export async function readProfilesFile(path: string): Promise<unknown[]> {
  const list = await readJsonFile(path);
  if (!Array.isArray(list) || !list.every(isRecord)) throw new Error(`${path} holds no list of models`);
  return list.map(complete);
}

function isImageModel(model: string): boolean {
  return /gpt-image|seedream/i.test(model) || hasSpecificModelCapability(model, 'image_generation') === true;
}

function complete(fields: Record<string, unknown>): unknown {
  const isArk = fields.platform === 'ark' || (!fields.platform && /\/api\/v3\/*$/.test(String(fields.baseUrl)));
  const platform = isArk ? 'ark' : 'compatible';
  const preset = getMediaPreset(fields.kind === 'video' ? 'video' : 'image', platform);
  return { ...preset, platform, name: fields.model, enabled: true, apiKey: '', ...fields };
}
