import { homedir } from 'node:os';
import { hasDisplay } from '../find-browser.ts';
import { type Command, run } from '../system/programs.ts';
import type { DialogResult } from '../types.ts';
import { hasErrorCode } from '../values.ts';
import { type DialogRequest, toPatterns, toResult } from './request.ts';

const CANCELLED_EXIT_CODE = 1;
const KDIALOG_MODES = { file: '--getopenfilename', folder: '--getexistingdirectory', save: '--getsavefilename' };

/** For desktops without a portal. */
export async function showProgramDialog(request: DialogRequest): Promise<DialogResult> {
  // These programs would end as if somebody had cancelled them.
  if (!hasDisplay()) return { kind: 'unavailable' };
  const startPath = `${request.folder || homedir()}/${request.fileName}`;
  for (const command of [askZenity(request, startPath), askKdialog(request, startPath)]) {
    try {
      return toResult(await run(command));
    } catch (error) {
      if (hasErrorCode(error, CANCELLED_EXIT_CODE)) return { kind: 'cancelled' };
      if (!hasErrorCode(error, 'ENOENT')) throw error;
    }
  }
  return { kind: 'unavailable' };
}

function askZenity({ kind, title, allowsMultiple, filters }: DialogRequest, startPath: string): Command {
  return [
    'zenity',
    '--file-selection',
    `--filename=${startPath}`,
    ...(title ? [`--title=${title}`] : []),
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(allowsMultiple ? ['--multiple', '--separator=\n'] : []),
    ...filters.map((filter) => `--file-filter=${filter.name} | ${toPatterns(filter).join(' ')}`),
  ];
}

function askKdialog({ kind, title, allowsMultiple, filters }: DialogRequest, startPath: string): Command {
  return [
    'kdialog',
    ...(title ? [`--title=${title}`] : []),
    ...(allowsMultiple ? ['--multiple', '--separate-output'] : []),
    KDIALOG_MODES[kind],
    startPath,
    filters.map((filter) => `${toPatterns(filter).join(' ')}|${filter.name}`).join('\n'),
  ];
}
