import { statSync } from 'node:fs';
import { basename, dirname, isAbsolute } from 'node:path';
import type { DialogOptions, DialogResult, FileFilter } from '../types.ts';

/** What every system's dialog is asked, with nothing left to work out. An empty text is no wish. */
export interface DialogRequest {
  kind: 'file' | 'folder' | 'save';
  title: string;
  allowsMultiple: boolean;
  folder: string;
  fileName: string;
  filters: readonly FileFilter[];
}

export function toRequest(kind: DialogRequest['kind'], options: DialogOptions, allowsMultiple = false): DialogRequest {
  const { title = '', defaultPath = '', filters = [] } = options;
  const request = { kind, title, allowsMultiple, filters: kind === 'folder' ? [] : filters };
  if (isFolder(defaultPath)) return { ...request, folder: defaultPath, fileName: '' };
  const folder = isAbsolute(defaultPath) && isFolder(dirname(defaultPath)) ? dirname(defaultPath) : '';
  return { ...request, folder, fileName: kind === 'save' ? basename(defaultPath) : '' };
}

export function toPatterns({ extensions }: FileFilter): string[] {
  return extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`));
}

/** From a program's output of one path a line. */
export function toResult(output: string): DialogResult {
  const paths = output.split(/\r?\n/).filter(Boolean);
  return paths.length > 0 ? { kind: 'chosen', paths } : { kind: 'cancelled' };
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    // The dialog then opens where the system likes.
    return false;
  }
}
