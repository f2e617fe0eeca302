import type { TFunction } from 'i18next';

export function describeAccountFailure(t: TFunction, code = 'operationFailed'): string {
  return t([`settings.account.errors.${code}`, 'settings.account.operationFailed']);
}
