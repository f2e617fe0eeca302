import type { ModelAccess, ModelChoice } from '../../../base/acp/kestrix-contract.ts';

export type ThoughtLevel = 'auto' | 'low' | 'medium' | 'high' | 'xhigh';

const COMMON_LEVELS: ThoughtLevel[] = ['auto', 'low', 'medium', 'high'];
const SEES_IMAGES = /4o|gpt-4\.1|gpt-[5-9]|^o[134]|claude|gemini|gemma-?[3-9]|grok-[4-9]|llava|pixtral|vision|vl\b/i;

/** Empty for a model that takes no effort. Providers do not tell, so its name decides. */
export function thoughtLevelsOf({ protocol, name }: ModelChoice): ThoughtLevel[] {
  if (protocol === 'anthropic') return /claude-(3-7|[a-z]+-[4-9])/i.test(name) ? COMMON_LEVELS : [];
  if (protocol === 'gemini') return /gemini-(2\.5|[3-9])/i.test(name) ? COMMON_LEVELS : [];
  if (/^gpt-5\.[2-9]/i.test(name)) return [...COMMON_LEVELS, 'xhigh'];
  return /^(gpt-5|o[134](-|$))/i.test(name) ? COMMON_LEVELS : [];
}

export function seesImages({ imageInput, name }: ModelAccess): boolean {
  return imageInput === 'auto' ? SEES_IMAGES.test(name) : imageInput === 'on';
}
