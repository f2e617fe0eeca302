/*
 * Declares the HTTP routes of the previews: for each document type one to start and one to stop,
 * and GET routes that hand the response to the preview server at the port in the path.
 */
import { z } from 'zod';
import { OFFICE_DOCUMENT_TYPES, OFFICE_PREVIEW_PROXY_PATHS } from '../../../common/records/office.ts';
import { RawAnswer, type Route, route } from '../../base/http/route.ts';
import { absolutePathSchema, fileRefSchema, pathSchema } from '../files/service.ts';
import type { OfficeService } from './service.ts';

const documentBody = z.object({
  file: fileRefSchema.nullish(),
  file_path: pathSchema.default(''),
  workspace: absolutePathSchema.or(z.literal('')).nullish(),
});
/**
 * Without a version the page itself is answered, with one the document.
 */
const pageQuery = z.object({ after: z.string().optional() });

export function officeRoutes(office: OfficeService): Route[] {
  // Types may share a proxy path, and each path is registered only once.
  const proxyPaths = [...new Set(Object.values(OFFICE_PREVIEW_PROXY_PATHS))];
  return [
    ...OFFICE_DOCUMENT_TYPES.flatMap((type) => [
      route('POST', `/api/${type}-preview/start`, { body: documentBody }, ({ body }) => office.start(type, body)),
      route('POST', `/api/${type}-preview/stop`, { body: documentBody }, ({ body }) => office.stop(type, body)),
    ]),
    // The page has no assets, so it does not matter whether its address ends in a slash.
    ...proxyPaths
      .flatMap((path) => [`${path}/:port`, `${path}/:port/`] as const)
      .map((path) =>
        route('GET', path, { query: pageQuery }, ({ params, query }) => {
          // Looked up before the raw answer is made, so an unknown port still fails as an ordinary
          // FORBIDDEN error.
          const server = office.findServer(Number(params.port));
          return new RawAnswer((response) => server.answer(query.after, response));
        }),
      ),
  ];
}
