import type { TFunction } from 'i18next';
import { BackendHttpError } from '../../../common/backend-client/error.ts';

export function getSkillImportErrorMessage(error: unknown, t: TFunction): string {
  const generic = t('settings.skillsHub.importError');
  if (!(error instanceof BackendHttpError) || !error.code) return generic;
  return t(`settings.skillsHub.importErrors.${error.code}`, { defaultValue: generic });
}
