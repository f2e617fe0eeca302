import { join, parse } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';

/** Tries "name.ext", "name (1).ext" and so on. `create` must fail with EEXIST where a file is. */
export async function createUnderFreeName(
  folder: string,
  fileName: string,
  create: (path: string) => Promise<void>,
): Promise<string> {
  const { name, ext } = parse(fileName);
  for (let number = 0; ; number += 1) {
    const path = join(folder, number === 0 ? name + ext : `${name} (${number})${ext}`);
    try {
      await create(path);
      return path;
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error;
    }
  }
}
