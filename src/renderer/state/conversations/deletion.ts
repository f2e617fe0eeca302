import { i18n } from '../../base/language/i18n.ts';

/** A chat without a project has a folder of its own, and what was made there goes with it. */
export function warnOfFiles(question: string, keepsFiles: boolean | undefined): string {
  return keepsFiles ? `${question} ${i18n.t('settings.archived.filesGoToo')}` : question;
}
