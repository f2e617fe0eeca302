import { i18n } from '../../base/language/i18n.ts';

/** A chat without a project has a folder of its own, and what was made there goes with it. */
export function warnOfFiles(
  question: string,
  keepsFiles: boolean | undefined,
  tasks: readonly { name: string }[] = [],
): string {
  if (!keepsFiles) return question;
  const names = tasks.map(({ name }) => name).join(', ');
  const needs = names && i18n.t('settings.archived.neededByTasks', { names });
  return [question, i18n.t('settings.archived.filesGoToo'), needs].filter(Boolean).join(' ');
}
