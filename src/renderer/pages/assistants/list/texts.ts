import type { Assistant } from '../../../../common/records/assistant.ts';

export function localizedName({ name, name_i18n }: Assistant, locale: string): string {
  return name_i18n?.[locale] || name;
}

export function localizedDescription({ description, description_i18n }: Assistant, locale: string): string {
  return description_i18n?.[locale] || description || '';
}

export function matchesSearch(assistant: Assistant, language: string, query: string): boolean {
  const { name, name_i18n, description, description_i18n, agent } = assistant;
  const texts = [
    name,
    name_i18n?.[language],
    description,
    description_i18n?.[language],
    agent?.type,
    agent?.acp_backend,
  ];
  return texts.filter(Boolean).join(' ').toLowerCase().includes(query);
}
