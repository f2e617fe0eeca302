import { clamp } from '../../../base/values/clamp.ts';
import {
  clampTextSizeLimitMb,
  MAX_TEXT_SIZE_LIMIT_MB,
  MIN_TEXT_SIZE_LIMIT_MB,
  TEXT_SIZE_LIMIT_KEY,
} from '../../../state/preview-tabs/size-limit.ts';

export interface Timeout {
  key: string;
  label: string;
  description?: string;
  min: number;
  max: number;
  step: number;
  usual: number;
}

export const PROMPT_TIMEOUT: Timeout = {
  key: 'acp.promptTimeout',
  label: 'settings.promptTimeout',
  min: 30,
  max: 3600,
  step: 30,
  usual: 300,
};

export const AGENT_IDLE_TIMEOUT: Timeout = {
  key: 'acp.agentIdleTimeout',
  label: 'settings.agentIdleTimeout',
  description: 'settings.agentIdleTimeoutDesc',
  min: 1,
  max: 60,
  step: 5,
  usual: 5,
};

export const PREVIEW_SIZE_LIMIT: Timeout = {
  key: TEXT_SIZE_LIMIT_KEY,
  label: 'settings.previewTextSizeLimit',
  description: 'settings.previewTextSizeLimitDesc',
  min: MIN_TEXT_SIZE_LIMIT_MB,
  max: MAX_TEXT_SIZE_LIMIT_MB,
  step: 0.5,
  usual: clampTextSizeLimitMb(undefined),
};

/** Anything but a number, such as an emptied field, stands for the usual value. */
export function clampTimeout({ min, max, step, usual }: Timeout, value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return usual;
  // Any whole number may be typed, also between two steps.
  const unit = Math.min(step, 1);
  return clamp(Math.round(value / unit) * unit, min, max);
}
