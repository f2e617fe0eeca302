import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { fileRefSchema } from '../files/service.ts';
import type { ProjectService } from './service.ts';

const folderBody = z.object({ uri: z.url({ protocol: /^file$/ }), display_name: z.string().nullish() });

export function projectRoutes(projects: ProjectService): Route[] {
  return [
    route('GET', '/api/projects/:id', {}, ({ params }) => projects.get(params.id)),
    route('POST', '/api/projects/:id/folders', { body: folderBody }, ({ params, body }) =>
      projects.attachFolder(params.id, body.uri, body.display_name),
    ),
    route('DELETE', '/api/projects/:id/folders/:peId', {}, ({ params }) =>
      projects.detachFolder(params.id, params.peId),
    ),
    route('POST', '/api/projects/:id/resolve-ref', { body: z.object({ file: fileRefSchema }) }, async (input) => ({
      file: await projects.resolveRef(input.params.id, input.body.file),
    })),
  ];
}
