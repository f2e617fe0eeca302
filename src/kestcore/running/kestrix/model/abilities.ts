import { type Effort, effortsOf } from '../../../../common/models/capabilities.ts';
import type { ModelChoice } from '../../../base/acp/kestrix-contract.ts';

export type ThoughtLevel = Effort;

const COMMON_LEVELS: ThoughtLevel[] = ['auto', 'low', 'medium', 'high'];

/** Empty for a model that takes no effort. Providers do not tell, so its name decides. */
export function thoughtLevelsOf({ protocol, name }: ModelChoice): ThoughtLevel[] {
  if (protocol === 'anthropic') return /claude-(3-7|[a-z]+-[4-9])/i.test(name) ? COMMON_LEVELS : [];
  if (protocol === 'gemini') return /gemini-(2\.5|[3-9])/i.test(name) ? COMMON_LEVELS : [];
  return effortsOf(name);
}
