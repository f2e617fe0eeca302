/*
 * Turns a path given by the model into its real place on disk, and reads the file there as text.
 * `locate` only resolves and classifies, so callers decide what a place outside the workspace
 * means; the reading functions take a path as it stands and check nothing about where it lies.
 */
import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, relative, resolve } from 'node:path';
import { isInside } from '../../../base/folders.ts';
import { isTemporaryWorkspaceName } from '../../../base/temporary-workspace.ts';
import { decodeText, type EncodedText } from '../../../data/files/encoding.ts';
import { followLinks } from '../../../data/files/service.ts';

const MAX_FILE_BYTES = 20 * 1024 * 1024;

/** Where a path of the model really leads, links included. */
export async function locate(workspace: string, given: string) {
  // An absolute path drops the workspace here. "~" and "~/x" lead home, "~x" stays a name; the
  // replacer function keeps a "$" in the home path literal.
  const wanted = resolve(
    workspace,
    given.replace(/^~(?=[\\/]|$)/, () => homedir()),
  );
  // All three are compared below, so a link followed on one side only would make the workspace's
  // own files seem outside.
  const [root, path, home] = await Promise.all([followLinks(workspace), followLinks(wanted), followLinks(homedir())]);
  const isInWorkspace = isInside(root, path);
  // Such as ".bashrc" and ".config/autostart". A project that lies below one of these is an ordinary workspace.
  const isHomeSetting = isInside(root, home) && /^\.[^.]/.test(relative(home, path));
  const way = isInWorkspace ? relative(root, path) : path;
  const name = basename(root);
  const shown = way || (isTemporaryWorkspaceName(name) ? 'the workspace' : name);
  return { root, place: { path, isInWorkspace, isHomeSetting }, way, shown };
}

/** Nothing for what is no text. */
export async function decodeFile(path: string): Promise<EncodedText | undefined> {
  const file = await stat(path);
  if (!file.isFile()) throw new Error(`${path} is not a regular file`);
  // Checked by size before the content is loaded into memory.
  if (file.size > MAX_FILE_BYTES) throw new Error(`${path} is too large (${file.size} bytes)`);
  return decodeText(await readFile(path));
}

export async function readText(path: string): Promise<EncodedText> {
  const read = await decodeFile(path);
  if (!read) {
    throw new Error(`${path} is no plain text. Of documents, PDF, .docx, .xlsx and .pptx can be read, but none edited`);
  }
  return read;
}
