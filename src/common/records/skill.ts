export interface SkillInfo {
  /** The key by which a skill is addressed. */
  name: string;
  description: string;
  /** The skill's folder or its SKILL.md. */
  location: string;
  source: 'builtin' | 'custom' | 'extension';
  /** A built-in skill that is active in every conversation unless it is switched off there. */
  is_auto_inject: boolean;
  name_i18n?: Record<string, string>;
}

export type SkillImportErrorCode =
  | 'SKILL_INVALID_FRONTMATTER'
  | 'SKILL_IMPORT_NO_SKILL_FOUND'
  | 'SKILL_IMPORT_INVALID_SOURCE'
  | 'SKILL_IMPORT_SYMLINK_ENTRY'
  | 'SKILL_IMPORT_FILE_TOO_LARGE'
  | 'SKILL_IMPORT_TOTAL_TOO_LARGE'
  | 'SKILL_IMPORT_INVALID_ZIP'
  | 'SKILL_IMPORT_INVALID_NAME'
  | 'SKILL_IMPORT_NAME_TAKEN'
  | 'SKILL_IMPORT_FAILED';

export interface SkillImportLimits {
  max_file_bytes: number;
  max_total_bytes: number;
}

/** The market and the import share them, so that a skill that passes the one passes the other. */
export const SKILL_LIMITS: SkillImportLimits = { max_file_bytes: 8 * 1024 ** 2, max_total_bytes: 32 * 1024 ** 2 };
export const MAX_FRONT_MATTER_LENGTH = 64 * 1024;

/** Where in a skill a fault lies, and how large it is. */
export interface SkillFaultDetails {
  error_path?: string;
  actual_bytes?: number;
  limit_bytes?: number;
  line?: number;
  column?: number;
}

export interface SkillImportFailure extends SkillFaultDetails {
  source_name: string;
  code: string;
}

export interface SkillImportResult {
  skill_names?: string[];
  skill_name?: string;
  failed?: SkillImportFailure[];
}

/** What became of one skill, or of a source that held none. */
export interface SkillImportRecord extends SkillFaultDetails {
  id: string;
  /** The same for all records of one import, as is `source_label`: what the user chose. */
  operation_id: string;
  source_label: string;
  source_name: string;
  source_path?: string;
  skill_name?: string;
  status: 'imported' | 'overwritten' | 'failed';
  created_at: number;
  error_code?: string;
}

export function getImportedNames({ skill_names, skill_name }: SkillImportResult): string[] {
  if (skill_names?.length) return skill_names;
  return skill_name ? [skill_name] : [];
}
