import { macScript, run } from '../system/programs.ts';
import type { DialogResult } from '../types.ts';
import { type DialogRequest, toResult } from './request.ts';

const DIALOG = `const USER_CANCELLED = -128;
  const options = {};
  if (request.title) options.withPrompt = request.title;
  if (request.folder) options.defaultLocation = Path(request.folder);
  if (request.fileName) options.defaultName = request.fileName;
  if (request.allowsMultiple) options.multipleSelectionsAllowed = true;
  if (request.kind === 'file' && request.types.length > 0) options.ofType = request.types;
  app.activate();
  try {
    const method = { file: 'chooseFile', folder: 'chooseFolder', save: 'chooseFileName' }[request.kind];
    return [].concat(app[method](options)).map(String).join('\\n');
  } catch (error) {
    if (error.errorNumber === USER_CANCELLED) return '';
    throw error;
  }`;

export async function showMacDialog(request: DialogRequest): Promise<DialogResult> {
  const extensions = request.filters.flatMap((filter) => filter.extensions);
  return toResult(await run(macScript(DIALOG, { ...request, types: extensions.includes('*') ? [] : extensions })));
}
