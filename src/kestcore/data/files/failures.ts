import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { ApiError, type ErrorCode } from '../../base/errors.ts';

const SYSTEM_CODES: [ErrorCode, string[]][] = [
  ['FILE_NOT_FOUND', ['ENOENT', 'ENOTDIR']],
  ['FORBIDDEN', ['EACCES', 'EPERM', 'EROFS']],
  ['BAD_REQUEST', ['EISDIR', 'ELOOP', 'ENAMETOOLONG']],
  ['CONFLICT', ['EEXIST', 'EBUSY']],
  ['INTERNAL_ERROR', ['ENOSPC', 'EDQUOT', 'ETIMEDOUT']],
];

/** A refusal of the file system as an error that the user can read; anything else as it is. */
export function explainFileFailure(error: unknown): unknown {
  const [code] = SYSTEM_CODES.find(([, systemCodes]) => hasErrorCode(error, ...systemCodes)) ?? [];
  return code ? new ApiError(code, errorMessage(error), { cause: error }) : error;
}

/** For reads that answer "nothing" rather than fail. */
export async function unlessUnreadable<Value>(reading: Promise<Value>): Promise<Value | undefined> {
  try {
    return await reading;
  } catch (error) {
    // A drive that does not answer leaves open what is there.
    if (explainFileFailure(error) instanceof ApiError && !hasErrorCode(error, 'ETIMEDOUT')) return undefined;
    throw error;
  }
}
