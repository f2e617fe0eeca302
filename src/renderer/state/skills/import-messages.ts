import type { TFunction } from 'i18next';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import { getImportedNames, type SkillImportFailure, type SkillImportResult } from '../../../common/records/skill.ts';

export function formatImportBytes(bytes: unknown): string | undefined {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes)) return undefined;
  if (bytes < 1024) return `${Math.round(bytes)} B`;
  const [value, unit] = bytes >= 1024 ** 2 ? [bytes / 1024 ** 2, 'MB'] : [bytes / 1024, 'KB'];
  return `${value.toFixed(value < 10 ? 1 : 0)} ${unit}`;
}

/** Nothing unless both are known. */
export function formatImportSizes(fault: { actual_bytes?: number; limit_bytes?: number }) {
  const [actual, limit] = [fault.actual_bytes, fault.limit_bytes].map(formatImportBytes);
  return actual && limit ? { actual, limit } : undefined;
}

export function buildSkillImportResultMessage(result: SkillImportResult, t: TFunction) {
  const importedNames = getImportedNames(result);
  const { failed = [] } = result;
  const type: 'success' | 'warning' | 'error' =
    failed.length === 0 ? 'success' : importedNames.length > 0 ? 'warning' : 'error';
  const key = { success: 'importSuccessDetailed', warning: 'importPartialSuccess', error: 'importAllFailed' }[type];
  const message = t(`settings.skillsHub.${key}`, {
    count: importedNames.length,
    names: importedNames.join(', '),
    successCount: importedNames.length,
    failureCount: failed.length,
    failures: failed.map((failure) => describeFailure(failure, t)).join('; '),
  });
  return { type, importedNames, message };
}

export function getSkillImportErrorMessage(error: unknown, t: TFunction): string {
  return describeCode(error instanceof BackendHttpError ? error.code : '', t);
}

function describeCode(code: string, t: TFunction): string {
  const generic = t('settings.skillsHub.importError');
  return code ? t(`settings.skillsHub.importErrors.${code}`, { defaultValue: generic }) : generic;
}

function describeFailure(failure: SkillImportFailure, t: TFunction): string {
  const detail = findDetail(failure, t);
  return `${failure.source_name}: ${describeCode(failure.code, t)}${detail ? ` (${detail})` : ''}`;
}

function findDetail(failure: SkillImportFailure, t: TFunction): string | undefined {
  const { code, error_path: path, line, column } = failure;
  const sizes = formatImportSizes(failure);
  if (code === 'SKILL_IMPORT_FILE_TOO_LARGE' && path && sizes) {
    return t('settings.skillsHub.importFailureFileSizeDetail', { path, ...sizes });
  }
  if (code === 'SKILL_IMPORT_TOTAL_TOO_LARGE' && sizes)
    return t('settings.skillsHub.importFailureTotalSizeDetail', sizes);
  if (!line && !column) return undefined;
  return t('settings.skillsHub.importFailureLocationDetail', { line: line ?? '-', column: column ?? '-' });
}
