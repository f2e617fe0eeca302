import { isAbsolute, resolve } from 'node:path';
import { z } from 'zod';
import { RawAnswer, type Route, route, sendJson } from '../../base/http/route.ts';
import { followLinks, resolveInside } from './confinement.ts';
import { readDataUrl, readMetadata, readText, writeText } from './content.ts';
import { copyInto } from './copy.ts';
import { explainFileFailure, unlessUnreadable } from './failures.ts';
import { absolutePathSchema, fileRefSchema, pathSchema, projectEntrySchema } from './file-ref.ts';
import { listTree, listWorkspaceFiles } from './listing.ts';
import { mediaTypeOf } from './media-types.ts';
import { fetchRemoteImage } from './remote-image.ts';
import type { FileService } from './service.ts';
import { streamFile } from './stream.ts';
import { drawThumbnail } from './thumbnail.ts';
import type { Uploads } from './uploads.ts';

const rootBody = z.object({ root: absolutePathSchema });
const treeBody = rootBody.extend({ dir: pathSchema });
const pathBody = z.object({ path: pathSchema, workspace: absolutePathSchema.or(z.literal('')).nullish() });
const fileBody = z.object({ file: fileRefSchema });
const contentBody = fileBody.extend({ encoding: z.enum(['utf8', 'dataurl']).default('utf8') });
const copyBody = z.object({ file_paths: z.array(absolutePathSchema), target: projectEntrySchema });
const imageBody = z.object({ url: z.url({ protocol: /^https?$/ }) });
const text = { data: z.string() };

export function fileRoutes(
  files: FileService,
  uploads: Uploads,
  isSkillFolder?: (path: string) => Promise<boolean>,
): Route[] {
  /** A call that names a workspace stays inside it. */
  function locate({ path, workspace }: z.infer<typeof pathBody>): Promise<string> {
    return workspace ? resolveInside(workspace, path) : files.resolve(path);
  }

  /** A reply may show a picture from anywhere, but no other file, also not through a link named like one. */
  async function locatePicture(body: z.infer<typeof pathBody>): Promise<string> {
    const real = body.workspace && isAbsolute(body.path) ? await followLinks(body.path) : undefined;
    return real && mediaTypeOf(real).startsWith('image/') ? real : locate(body);
  }

  return [
    route('POST', '/api/fs/dir', { body: treeBody }, async ({ body: { root, dir } }) => {
      await resolveInside(root, dir);
      // By the name that the caller used, so that the answer's paths continue it.
      const folder = resolve(root, dir);
      return listTree(folder, root, await isSkillFolder?.(folder));
    }),
    route('POST', '/api/fs/list', { body: rootBody }, ({ body, signal }) => listWorkspaceFiles(body.root, signal)),

    route('POST', '/api/fs/read', { body: pathBody }, async ({ body }) =>
      unlessUnreadable(readText(await locate(body))),
    ),
    route('POST', '/api/fs/image-base64', { body: pathBody }, async ({ body }) =>
      unlessUnreadable(readDataUrl(await locatePicture(body))),
    ),
    route('POST', '/api/fs/metadata', { body: pathBody }, async ({ body }) => readMetadata(await locate(body))),
    route('POST', '/api/fs/write', { body: pathBody.extend(text) }, async ({ body }) =>
      writeText(await locate(body), body.data),
    ),

    route('POST', '/api/fs/content', { body: contentBody }, async ({ body }) =>
      (body.encoding === 'dataurl' ? readDataUrl : readText)(await files.resolve(body.file)),
    ),
    route('PUT', '/api/fs/content', { body: fileBody.extend(text) }, async ({ body, request }) =>
      writeText(await files.resolveForWriting(body.file), body.data, request.headers['if-match']),
    ),
    route('POST', '/api/fs/content/metadata', { body: fileBody }, async ({ body }) =>
      readMetadata(await files.resolve(body.file)),
    ),
    // With a name for who saves the file: a browser's viewer of PDFs takes the end of the path.
    ...['/api/fs/stream', '/api/fs/stream/:name'].map((path) =>
      route('GET', path, { query: fileRefSchema }, async ({ query, request }) =>
        streamFile(await files.resolve(query), request.headers.range),
      ),
    ),

    route('GET', '/api/fs/thumbnail', { query: fileRefSchema }, async ({ query }) => {
      const path = await files.resolve(query);
      return (await drawThumbnail(path)) ?? streamFile(path, undefined);
    }),

    route('POST', '/api/fs/copy', { body: copyBody }, async ({ body }) =>
      copyInto(await files.resolve({ kind: 'project', ...body.target }), body.file_paths),
    ),
    route('POST', '/api/fs/fetch-remote-image', { body: imageBody }, ({ body, signal }) =>
      fetchRemoteImage(body.url, signal),
    ),
    route('POST', '/api/fs/upload', {}, async ({ request, signal }) => {
      const path = await uploads.receive(request, signal);
      return new RawAnswer((response) => sendJson(response, 200, { success: true, data: path }));
    }),
  ].map(explainingFailures);
}

function explainingFailures(plain: Route): Route {
  return {
    ...plain,
    run: (...input) => plain.run(...input).catch((error) => Promise.reject(explainFileFailure(error))),
  };
}
