/*
 * Offers the shell service over HTTP, as POST routes whose bodies are checked by a schema before
 * anything is started. The routes under `/api/shell` take an address, an absolute path or a tool's
 * name directly, while those under `/api/fs` take a reference that the file service first resolves
 * to a path. All of them are built by `action`, so they share one access level.
 */
import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { absolutePathSchema, type FileService, fileRefSchema, projectEntrySchema } from '../files/service.ts';
import { FOLDER_TOOLS } from './programs.ts';
import type { ShellService } from './service.ts';

// Links come from agents' replies, and any other scheme could start a program.
const urlBody = z.object({ url: z.url({ protocol: /^(https?|mailto)$/ }) });
const pathBody = z.object({ file_path: absolutePathSchema });
/**
 * The enum is built from the same list that types the program table, so an accepted tool has an
 * entry there.
 */
const folderBody = z.object({ folder_path: absolutePathSchema, tool: z.enum(FOLDER_TOOLS) });
/**
 * Accepts `xdg-open`, but refuses `--help` for its first character and `/bin/sh` for its slashes.
 */
const toolBody = z.object({ tool: z.string().regex(/^\w[\w.+-]*$/) });
const fileBody = z.object({ file: fileRefSchema });

export function shellRoutes(shell: ShellService, files: FileService): Route[] {
  /** These act on this machine's screen, which only the desktop user sits in front of. */
  function action<Body>(path: string, body: z.ZodType<Body>, act: (body: Body) => unknown): Route {
    return route('POST', path, { body, access: 'desktop' }, (input) => act(input.body));
  }
  const locate = (entry: z.infer<typeof projectEntrySchema>) => files.resolve({ kind: 'project', ...entry });

  return [
    action('/api/shell/open-external', urlBody, ({ url }) => shell.openExternal(url)),
    action('/api/shell/open-file', pathBody, (body) => shell.openFile(body.file_path)),
    action('/api/shell/show-item-in-folder', pathBody, (body) => shell.showItemInFolder(body.file_path)),
    action('/api/shell/open-folder-with', folderBody, (body) => shell.openFolderWith(body.folder_path, body.tool)),
    action('/api/shell/check-tool-installed', toolBody, ({ tool }) => shell.isToolInstalled(tool)),
    action('/api/fs/open-system', fileBody, async ({ file }) => shell.openFile(await files.resolve(file))),
    action('/api/fs/reveal', projectEntrySchema, async (entry) => shell.showItemInFolder(await locate(entry))),
    action('/api/fs/copy-absolute-path', projectEntrySchema, async (entry) => shell.copyText(await locate(entry))),
  ];
}
