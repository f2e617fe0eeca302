import { readFile } from 'node:fs/promises';
import { hasErrorCode } from '../../../common/values.ts';

/** Nothing when there is no such file. A damaged one is a failure, so that nobody writes over it. */
export async function readJsonFile(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw new Error(`${path} cannot be read`, { cause: error });
  }
}
