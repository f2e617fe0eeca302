import type { TFunction } from 'i18next';
import type { Assistant, AssistantDetail } from '../../../../common/records/assistant.ts';

const DEFAULT_PROMPTS = ['understand', 'cleanup', 'create'];

export function getExamplePrompts(
  assistant: Pick<Assistant, 'prompts' | 'prompts_i18n'>,
  detail: Partial<Pick<AssistantDetail, 'prompts'>> | undefined,
  locale: string,
  t: TFunction,
): string[] {
  const pick = (byLocale?: Record<string, string[]>, base?: string[]) =>
    byLocale?.[locale] ?? byLocale?.['en-US'] ?? base;
  const own =
    pick(detail?.prompts?.recommended_i18n, detail?.prompts?.recommended) ??
    pick(assistant.prompts_i18n, assistant.prompts);
  return own?.length ? [...new Set(own)] : DEFAULT_PROMPTS.map((name) => t(`guid.defaultPrompts.${name}`));
}
