import { type Route, route } from '../../base/http/route.ts';
import type { ProjectService } from './service.ts';

export function projectRoutes(projects: ProjectService): Route[] {
  return [route('GET', '/api/projects/:id', {}, ({ params }) => projects.get(params.id))];
}
