import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { hasErrorCode } from '../../src/common/values.ts';

/** Where below `folder` that text stands. The application may still write there: a file that has gone holds nothing. */
export function listFilesHolding(folder: string, text: string): string[] {
  const entries = unlessGone(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return listFilesHolding(path, text);
    return entry.isFile() && unlessGone(() => readFileSync(path))?.includes(text) ? path : [];
  });
}

function unlessGone<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
