import { z } from 'zod';
import { bytesAnswer } from '../../base/http/bytes-answer.ts';
import { type Route, route } from '../../base/http/route.ts';
import { pathSchema } from '../files/service.ts';
import type { ArtifactService } from './service.ts';

const expected_revision = z.number().int();
const change = z.union([
  z.object({ adopted_version_id: z.string(), expected_revision }),
  z.object({ status: z.enum(['active', 'pending', 'saved', 'dismissed']) }),
]);
const publication = z.object({ path: pathSchema, parent_version_id: z.string().optional(), expected_revision });

export function artifactRoutes(artifacts: ArtifactService): Route[] {
  return [
    route('GET', '/api/conversations/:id/artifacts', {}, ({ params }) => artifacts.list(params.id)),
    route('PATCH', '/api/conversations/:id/artifacts/:artifactId', { body: change }, ({ params, body }) =>
      artifacts.update(params.id, params.artifactId, body),
    ),
    route('POST', '/api/conversations/:id/artifacts/:artifactId/versions', { body: publication }, ({ params, body }) =>
      artifacts.publish(params.id, params.artifactId, body),
    ),
    route('GET', '/api/conversations/:id/artifacts/:artifactId/versions/:versionId/content', {}, ({ params }) => {
      const { bytes, mediaType } = artifacts.readContent(params.id, params.artifactId, params.versionId);
      return bytesAnswer(bytes, mediaType);
    }),
  ];
}
