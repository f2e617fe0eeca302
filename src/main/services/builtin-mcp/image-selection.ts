/*
 * Turns the stored choice of an image model into the environment variables that the image server
 * reads. A choice names its provider by id, or by platform and address, and is checked against the
 * configured providers; when it names nothing, the variables of an earlier run take its place.
 * Failures come back as values with a reason and are not thrown, so a caller has to look at ok
 * before it uses env.
 */
import { baseUrlOf, familyOfModel, splitKeys } from '../../../common/models/protocols.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { isRecord } from '../../../common/values.ts';
import { IMAGE_VARIABLES } from './image-variables.ts';

export const IMAGE_SELECTION_KEY = 'tools.imageGenerationModel';

/** A model as the windows hold it, with `switch` for whether the tool is on. */
export type ImageSelection = Record<string, unknown>;
type Environment = Record<string, string>;

export type ImageResolution =
  | { ok: true; source: 'provider-id' | 'field-match'; provider: ModelProvider; model: string; env: Environment }
  | { ok: false; reason: string; message: string; candidates?: string[] };

/**
 * The client settings win over the value from the file. The first that is a record is taken whole;
 * the two are never merged.
 */
export function resolveImageGenerationMigrationConfig(
  clientSettings: Record<string, unknown>,
  fileValue: unknown,
): ImageSelection | undefined {
  return [clientSettings[IMAGE_SELECTION_KEY], fileValue].find(isRecord);
}

export function resolveImageGenerationMcpEnv(
  selection: ImageSelection | undefined,
  providers: readonly ModelProvider[],
  existingEnv: Environment = {},
): ImageResolution {
  // One source or the other: the provider of a former choice must not be paired with the model of a new one.
  const chosen = [selection?.id, selection?.platform, selection?.base_url, selection?.use_model].map(toText);
  // Both lists must keep the order id, platform, address, model, because the values are taken
  // apart by position below.
  const { providerId: idName, platform: platformName, baseUrl: urlName, model: modelName } = IMAGE_VARIABLES;
  const former = [idName, platformName, urlName, modelName].map((name) => toText(existingEnv[name]));
  // A single chosen field rules out the former values. With { id: 'a' } the model stays missing,
  // even if the former variables name one; { switch: true } has none of the four fields, so the
  // former choice applies.
  const values = chosen.some(Boolean) ? chosen : former;
  const [providerId, platform, baseUrl, model] = values;
  if (!values.some(Boolean)) return fail('missing-selection', 'Image generation provider selection is missing.');
  if (!model) return fail('missing-selection', 'Image generation model selection is missing.');

  // An id settles the matter: platform and address are not compared, and an unknown id does not
  // fall back to the search by fields.
  if (providerId) {
    const provider = providers.find(({ id }) => id === providerId);
    if (!provider) return fail('provider-not-found', `Image generation provider was not found: ${providerId}`);
    if (provider.models.includes(model)) return succeed('provider-id', provider, model);
    return fail('model-not-found', `Image generation model "${model}" was not found on provider "${providerId}".`);
  }

  // A platform or address that was not given restricts nothing, so the model alone is enough if
  // just one provider has it.
  const matches = providers.filter(
    (provider) =>
      (!platform || provider.platform.toLowerCase() === platform.toLowerCase()) &&
      (!baseUrl || normalizeUrl(provider.base_url) === normalizeUrl(baseUrl)) &&
      provider.models.includes(model),
  );
  // A second match is enough to make the choice ambiguous; the candidates then name all of them.
  const [provider, other] = matches;
  if (!provider) return fail('no-provider-match', `No provider matches image generation model "${model}".`);
  if (!other) return succeed('field-match', provider, model);
  const message = `Image generation provider is ambiguous for model "${model}".`;
  return { ok: false, reason: 'ambiguous-provider', message, candidates: matches.map(({ id }) => id) };
}

export function logImageGenerationEnvResolution(result: ImageResolution, context: string): void {
  if (result.ok) {
    const { source, provider, model } = result;
    const facts = `provider id: ${provider.id}, platform: ${provider.platform}, model: ${model}`;
    // The log tells whether there is a key, but not the key itself.
    const key = `api key present: ${provider.api_key ? 'yes' : 'no'}`;
    console.info(`[Migration] image MCP env resolved via ${source} during ${context}, ${facts}, ${key}`);
  } else {
    const { reason, message, candidates } = result;
    const facts = `reason: ${reason}, message: ${message}, candidates: ${candidates?.join(',') ?? 'none'}`;
    console.warn(`[Migration] image MCP env resolution failed during ${context}, ${facts}`);
  }
}

function succeed(source: 'provider-id' | 'field-match', provider: ModelProvider, model: string): ImageResolution {
  // A protocol set for this one model goes before the provider's platform. The address is the one
  // for the model's family, and of several keys the first is used. What is missing becomes empty
  // text, so that every variable has a string.
  const env = {
    [IMAGE_VARIABLES.providerId]: provider.id,
    [IMAGE_VARIABLES.platform]: provider.model_protocols?.[model] ?? provider.platform,
    [IMAGE_VARIABLES.baseUrl]: baseUrlOf(provider, familyOfModel(provider, model)) ?? '',
    [IMAGE_VARIABLES.apiKey]: splitKeys(provider.api_key)[0] ?? '',
    [IMAGE_VARIABLES.model]: model,
  };
  return { ok: true, source, provider, model, env };
}

function fail(reason: string, message: string): ImageResolution {
  return { ok: false, reason, message };
}

/**
 * Blank text and values that are not strings count as not given; other text comes back trimmed, so
 * " a " matches the id "a".
 */
function toText(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

function normalizeUrl(address: string): string {
  return address.trim().toLowerCase().replace(/\/+$/, '');
}
