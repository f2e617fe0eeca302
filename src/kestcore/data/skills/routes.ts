import { type Route, route } from '../../base/http/route.ts';
import type { SkillService } from './service.ts';

export function skillRoutes(skills: SkillService): Route[] {
  return [route('GET', '/api/skills', {}, () => skills.list())];
}
