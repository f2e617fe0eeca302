import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { changesSchema, draftSchema, runBody } from './schemas.ts';
import type { ScheduleService } from './service.ts';
import type { ScheduleStore } from './store.ts';

const JOBS = '/api/cron/jobs';
const JOB = '/api/cron/jobs/:id';
const listQuery = z.object({ conversation_id: z.string().optional() });
const skillBody = z.object({ content: z.string().trim().min(1) });

export function scheduleRoutes(list: ScheduleStore['list'], load: () => Promise<ScheduleService>): Route[] {
  return [
    route('GET', JOBS, { query: listQuery }, ({ query }) => list(query.conversation_id)),
    route('POST', JOBS, { body: draftSchema }, async ({ body }) => (await load()).create(body)),
    route('GET', JOB, {}, async ({ params }) => (await load()).get(params.id)),
    route('PUT', JOB, { body: changesSchema }, async ({ params, body }) => (await load()).update(params.id, body)),
    route('DELETE', JOB, {}, async ({ params }) => (await load()).remove(params.id)),
    route('POST', `${JOB}/run`, { body: runBody }, async ({ params, body }) =>
      (await load()).runNow(params.id, body.id),
    ),
    route('GET', `${JOB}/conversations`, {}, async ({ params }) => (await load()).listConversations(params.id)),
    route('GET', `${JOB}/skill`, {}, async ({ params }) => {
      const content = (await load()).readSkill(params.id);
      return { has_skill: content !== undefined, content };
    }),
    route('POST', `${JOB}/skill`, { body: skillBody }, async ({ params, body }) =>
      (await load()).saveSkill(params.id, body.content),
    ),
    route('DELETE', `${JOB}/skill`, {}, async ({ params }) => (await load()).deleteSkill(params.id)),
  ];
}
