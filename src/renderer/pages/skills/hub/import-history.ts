/*
 * Turns raw import records into what the history page shows. Records are first gathered by
 * operation into groups with a status, a time, names and failures. Each failed record can then be
 * described on its own: its error code picks a topic, and the topic picks the translated texts.
 * One test for failure serves the status, the names and the failures, so the three agree.
 */
import type { TFunction } from 'i18next';
import type { SkillImportErrorCode, SkillImportRecord } from '../../../../common/records/skill.ts';
import { formatImportSizes } from '../../../state/skills/import-messages.ts';

/** The word by which the texts about each code are found. */
const TOPICS: Record<SkillImportErrorCode, string> = {
  SKILL_INVALID_FRONTMATTER: 'Frontmatter',
  SKILL_IMPORT_NO_SKILL_FOUND: 'NoSkillFound',
  SKILL_IMPORT_INVALID_SOURCE: 'InvalidSource',
  SKILL_IMPORT_SYMLINK_ENTRY: 'SymlinkEntry',
  SKILL_IMPORT_FILE_TOO_LARGE: 'FileTooLarge',
  SKILL_IMPORT_TOTAL_TOO_LARGE: 'TotalTooLarge',
  SKILL_IMPORT_INVALID_ZIP: 'InvalidZip',
  SKILL_IMPORT_INVALID_NAME: 'InvalidName',
  SKILL_IMPORT_NAME_TAKEN: 'NameTaken',
  SKILL_IMPORT_FAILED: 'Failed',
};

/** One group for each import, the newest first. */
export function groupSkillImportHistory(history: readonly SkillImportRecord[]) {
  // Groups from Map.groupBy hold at least one record, so the maximum has a value. An import counts
  // as being as new as its latest record. Names leave out failed records and those with neither
  // name.
  return [...Map.groupBy(history, ({ operation_id }) => operation_id)]
    .map(([operationId, records]) => ({
      operationId,
      sourceLabel: records[0]?.source_label ?? '',
      createdAt: Math.max(...records.map(({ created_at }) => created_at)),
      status: getImportGroupStatus(records),
      names: records.flatMap((record) => (!hasFailed(record) && (record.skill_name || record.source_name)) || []),
      failures: records.filter(hasFailed),
    }))
    .sort((a, b) => b.createdAt - a.createdAt);
}

export function describeFailedImport(record: SkillImportRecord, t: TFunction) {
  const { error_code, error_path: path, line, column } = record;
  const text = (key: string, values?: object) => t(`settings.skillsHub.importHistory${key}`, { ...values });
  // An absent or unlisted code falls back to the general topic.
  const topic = Object.entries(TOPICS).find(([code]) => code === error_code)?.[1] ?? 'Failed';
  const sizes = formatImportSizes(record);
  // Some descriptions need facts that a record may lack. With FileTooLarge and sizes but no path,
  // the repair hint stays specific while the description becomes the general one.
  const lacksFacts = (topic === 'FileTooLarge' && !(path && sizes)) || (topic === 'TotalTooLarge' && !sizes);
  const source = record.source_path || record.source_name;
  // Falsy details drop out in the flatMap. Line and column are tested by type, so that a 0 is
  // kept.
  return {
    repairHint: text(`Repair${topic}`),
    description: text(`${lacksFacts ? 'Failed' : topic}Description`, { path, ...sizes }),
    details: [
      path && text('FileLine', { path }),
      sizes && text('SizeLine', sizes),
      typeof line === 'number' && typeof column === 'number' && text('LocationLine', { line, column }),
      source && text('SourceLine', { source }),
    ].flatMap((detail) => detail || []),
  };
}

function getImportGroupStatus(records: readonly SkillImportRecord[]): 'Failed' | 'Partial' | 'Overwritten' | 'Success' {
  // Failure outranks overwriting: one failed and one overwritten record give Partial, and
  // Overwritten needs a group without failures.
  if (records.some(hasFailed)) return records.every(hasFailed) ? 'Failed' : 'Partial';
  return records.some(({ status }) => status === 'overwritten') ? 'Overwritten' : 'Success';
}

function hasFailed({ status }: SkillImportRecord): boolean {
  return status === 'failed';
}
