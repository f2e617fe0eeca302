import type { SkillFaultDetails, SkillImportErrorCode } from '../../../common/records/skill.ts';
import { ApiError } from '../../base/errors.ts';

/** Why a skill, or a whole source of skills, cannot be taken. */
export class SkillFault extends ApiError {
  override readonly details: SkillFaultDetails;

  constructor(code: SkillImportErrorCode, message: string, details: SkillFaultDetails = {}) {
    super(code, message);
    this.details = details;
  }
}
