/*
 * Maps the HTTP calls for skills onto the skill service, with bodies checked by zod schemas before
 * they are used. Answers about skills carry their description, not their folder or text.
 */
import { z } from 'zod';
import { SKILL_LIMITS } from '../../../common/records/skill.ts';
import { type Route, route } from '../../base/http/route.ts';
import { describeSkill, type SkillService } from './service.ts';

const importBody = z.object({ skill_path: z.string().min(1) });
const copiesBody = z.object({ conversation_id: z.string(), skills: z.array(z.string()) });

export function skillRoutes(skills: SkillService, requireConversation: (id: string) => unknown): Route[] {
  return [
    route('GET', '/api/skills', {}, () => skills.list()),
    route('POST', '/api/skills/import', { body: importBody }, ({ body }) => skills.importFrom(body.skill_path)),
    route('GET', '/api/skills/import-history', {}, () => skills.listImports()),
    route('GET', '/api/skills/import-limits', {}, () => SKILL_LIMITS),
    route('DELETE', '/api/skills/:name', {}, ({ params }) => skills.remove(params.name)),
    route('POST', '/api/skills/materialize-for-agent', { body: copiesBody }, async ({ body }) => {
      // The result is ignored, so it can only refuse by throwing at once. It comes first so that
      // nothing is copied after a refusal.
      requireConversation(body.conversation_id);
      await skills.keepCopies(body.conversation_id, body.skills);
      // Looked up after the copying, so the locations point into the conversation's copies where
      // there are some.
      return (await skills.findAll(body.conversation_id, body.skills)).map(describeSkill);
    }),
  ];
}
