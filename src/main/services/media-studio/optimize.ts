import { APICallError, generateText } from 'ai';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getPrimaryModels, hasSpecificModelCapability } from '../../../common/models/capabilities.ts';
import { createLanguageModel, providerOptionsOf } from '../../../common/models/language-model.ts';
import { baseUrlOf, familyOfModel, protocolOf, splitKeys } from '../../../common/models/protocols.ts';
import type { OptimizedPrompt, PromptRequest } from '../../../common/records/media.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { createSkillFileService } from '../skills/skill-files.ts';
import { type Reference, readReference } from './media-files.ts';

const TIMEOUT_MS = 90_000;
const PICTURE_SIDE = 1_000;
const MAX_SKILLS = 8;
const MAX_SKILL_LENGTH = 24_000;
const MAX_RULES_LENGTH = 48_000;
const AIMS = {
  image: 'Clarify the composition and visual hierarchy, balance light and colour, and keep natural details.',
  video: 'Clarify the action, the camera movement and the pacing, and keep characters, scene and light continuous.',
};

export async function optimizeWithSkills(
  request: PromptRequest,
  redirect = (provider: ModelProvider) => provider,
): Promise<OptimizedPrompt> {
  const rules = await loadSkillRules(request.skillNames ?? []);
  return optimizeMediaPrompt(request, (await ipcBridge.mode.listProviders.invoke()).map(redirect), rules.join('\n\n'));
}

/** Fails with a code that begins "PROMPT_", for the window to word. */
export async function optimizeMediaPrompt(
  request: PromptRequest,
  providers: readonly ModelProvider[],
  skillRules: string,
): Promise<OptimizedPrompt> {
  const [access] = providers.flatMap(findAccess);
  if (!access) throw new Error('PROMPT_NO_MODEL');
  const references = await Promise.all((request.files ?? []).map(readReference)).catch((error: unknown) => {
    throw new Error('PROMPT_REFERENCE', { cause: error });
  });
  const pictures = references.filter(({ kind }) => kind === 'image' && access.canSee);
  const attachments = (await Promise.all(pictures.map(toAttachments))).flat();

  const abortSignal = AbortSignal.timeout(TIMEOUT_MS);
  const { text, finishReason } = await generateText({
    model: await createLanguageModel(access, access.apiKey),
    providerOptions: providerOptionsOf(access, false),
    instructions: writeInstructions(request, skillRules),
    messages: [{ role: 'user', content: [{ type: 'text', text: request.prompt }, ...attachments] }],
    maxRetries: 0,
    abortSignal,
  }).catch((error: unknown) => {
    throw new Error(abortSignal.aborted ? 'PROMPT_TIMEOUT' : nameFailure(error), { cause: error });
  });
  const prompt = text.replace(/^\s*<think>.*?<\/think>/s, '').trim();
  if (!prompt || finishReason === 'length' || finishReason === 'content-filter') throw new Error('PROMPT_RESPONSE');
  const referencesUsed = attachments.length;
  return { prompt, model: access.name, referencesUsed, referencesIgnored: references.length - referencesUsed };
}

/** Small and upright, since a photo as it is would be too large for some models. Nothing for one that cannot be drawn. */
async function toAttachments({ bytes }: Reference) {
  const { default: sharp } = await import('sharp');
  const size = { width: PICTURE_SIDE, height: PICTURE_SIDE };
  const small = sharp(bytes)
    .autoOrient()
    .resize({ ...size, fit: 'inside', withoutEnlargement: true });
  return small
    .flatten({ background: 'white' })
    .jpeg()
    .toBuffer()
    .then(
      (data) => [{ type: 'file' as const, data, mediaType: 'image/jpeg' }],
      () => [],
    );
}

async function loadSkillRules(names: readonly string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const skills = await ipcBridge.fs.listAvailableSkills.invoke();
  const rules: string[] = [];
  for (const name of [...new Set(names)].slice(0, MAX_SKILLS)) {
    const skill = skills.find((each) => each.name === name);
    if (!skill) throw new Error('PROMPT_SKILL_UNAVAILABLE');
    const text = await createSkillFileService().read(skill.location, 'SKILL.md');
    if (text.length > MAX_SKILL_LENGTH || rules.join('\n').length + text.length > MAX_RULES_LENGTH) {
      throw new Error('PROMPT_SKILL_TOO_LARGE');
    }
    rules.push(`Skill: ${name}\n${text}`);
  }
  return rules;
}

function findAccess(provider: ModelProvider) {
  const [name] = getPrimaryModels(provider);
  const [apiKey] = splitKeys(provider.api_key);
  const baseUrl = name && baseUrlOf(provider, familyOfModel(provider, name));
  if (!provider.enabled || !name || !apiKey || !baseUrl) return [];
  const imageInput = provider.model_settings?.[name]?.image_input ?? 'auto';
  const canSee = imageInput === 'auto' ? hasSpecificModelCapability(name, 'vision') : imageInput === 'on';
  return { name, apiKey, baseUrl, canSee, protocol: protocolOf(provider, name), isFullUrl: !!provider.is_full_url };
}

function writeInstructions({ kind, language, ratio, resolution, duration }: PromptRequest, skillRules: string): string {
  const output = [ratio, resolution, duration && `${duration} seconds`].filter(Boolean).join(', ');
  return [
    `Rewrite the user's text as a prompt for a model that generates a single ${kind}. Keep its subject and intent.`,
    AIMS[kind],
    output && `The output will be: ${output}.`,
    'Keep quoted words and mentions of references, which begin with "@", exactly as they are.',
    `Answer with the prompt alone, in the language ${language}.`,
    skillRules,
  ]
    .filter(Boolean)
    .join('\n');
}

function nameFailure(error: unknown): string {
  const status = APICallError.isInstance(error) ? error.statusCode : undefined;
  if (status === undefined) return 'PROMPT_REQUEST_FAILED';
  return status < 300 ? 'PROMPT_RESPONSE' : `PROMPT_HTTP_${status}`;
}
