import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { chosenIdSchema } from '../../data/conversations/schemas.ts';
import { fileRefSchema, pathSchema } from '../../data/files/service.ts';
import type { TeamService } from './service.ts';

const name = z.string().trim().min(1).max(500);
const limit = (usual: number) => z.coerce.number().int().min(1).max(1_000).default(usual);
const files = z.array(z.union([z.string(), fileRefSchema])).optional();
const named = { body: z.object({ name }) };
const msg_id = chosenIdSchema.optional();
const message = { body: z.object({ content: z.string(), files, msg_id }) };

const member = z.looseObject({
  name: z.string().max(500).optional(),
  role: z
    .string()
    .default('teammate')
    .transform((role) => (role === 'lead' || role === 'leader' ? 'lead' : 'teammate')),
  model: z.string().optional(),
  assistant_id: z.string().optional(),
});
const addition = z.object({ id: chosenIdSchema.optional(), assistant: member });
const creation = z.object({
  id: chosenIdSchema.optional(),
  name,
  agents: z.array(member),
  workspace: pathSchema.optional(),
});
const activityQuery = z.object({
  limit: limit(100),
  direction: z.enum(['asc', 'desc']).default('desc'),
  kind: z.enum(['all', 'message', 'task']).default('all'),
  cursor_ts: z.coerce.number().optional(),
  cursor_id: z.string().optional(),
});
const tasksQuery = z.object({ ids: z.string().optional(), limit: limit(500) });

const TEAM = '/api/teams/:id';
const SLOT = `${TEAM}/agents/:slot`;
const RUN = `${TEAM}/runs/:run`;
const OPTIONS = `${TEAM}/conversations/:conversation/config-options`;

/** A `user_id` in the query is ignored: the owner is whoever is signed in. */
export function teamRoutes(load: () => Promise<TeamService>, hasTeams: () => boolean): Route[] {
  const memberAt = async ({ id, slot }: { id: string; slot: string }) => (await load()).member(id, slot);

  return [
    route('GET', '/api/teams', {}, async () => (hasTeams() ? (await load()).list() : [])),
    route('POST', '/api/teams', { body: creation }, async ({ body }) => (await load()).create(body)),
    route('GET', TEAM, {}, async ({ params }) => (await load()).get(params.id)),
    route('DELETE', TEAM, {}, async ({ params }) => (await load()).remove(params.id)),
    route('PATCH', `${TEAM}/name`, named, async ({ params, body }) => (await load()).rename(params.id, body.name)),

    route('POST', `${TEAM}/session`, {}, async ({ params }) => (await load()).ensureSession(params.id)),
    route('DELETE', `${TEAM}/session`, {}, async ({ params }) => (await load()).stopSession(params.id)),
    route('POST', `${TEAM}/session-mode`, { body: z.object({ mode: name }) }, async ({ params, body }) =>
      (await load()).setMode(params.id, body.mode),
    ),
    route('POST', `${TEAM}/active-lease`, {}, async ({ params }) => (await load()).renewLease(params.id)),
    route('GET', `${TEAM}/run-state`, {}, async ({ params }) => (await load()).getRunState(params.id)),
    route('POST', `${TEAM}/messages`, message, async ({ params, body }) => (await load()).leader(params.id).send(body)),

    route('POST', `${TEAM}/agents`, { body: addition }, async ({ params, body }) =>
      (await load()).addMember(params.id, body.assistant, body.id),
    ),
    route('DELETE', SLOT, {}, async ({ params }) => (await load()).removeMember(params.id, params.slot)),
    route('PATCH', `${SLOT}/name`, named, async ({ params, body }) =>
      (await load()).renameMember(params.id, params.slot, body.name),
    ),
    route('PATCH', `${SLOT}/model`, { body: z.object({ model_id: name }) }, async ({ params, body }) =>
      (await memberAt(params)).setModel(body.model_id),
    ),
    route('POST', `${SLOT}/attach`, {}, async ({ params }) => (await memberAt(params)).attach()),
    route('POST', `${SLOT}/runtime/restart`, {}, async ({ params }) => (await memberAt(params)).restart()),
    route('POST', `${SLOT}/context/reset`, {}, async ({ params }) => (await memberAt(params)).resetContext()),
    route('POST', `${SLOT}/messages`, message, async ({ params, body }) => (await memberAt(params)).send(body)),
    route('POST', `${SLOT}/held/release`, {}, async ({ params }) => (await memberAt(params)).releaseHeld()),
    route('DELETE', `${SLOT}/held`, {}, async ({ params }) => (await memberAt(params)).dropHeld()),
    route(
      'POST',
      `${SLOT}/interrupt`,
      { body: z.object({ message: z.string(), files, msg_id }) },
      async ({ params, body: { message: content, ...rest } }) =>
        (await memberAt(params)).send({ content, ...rest, isUrgent: true }),
    ),

    route('GET', OPTIONS, {}, async ({ params }) =>
      (await load()).memberOf(params.id, params.conversation).listOptions(),
    ),
    route('PUT', `${OPTIONS}/:option`, { body: z.object({ value: z.string() }) }, async ({ params, body }) =>
      (await load()).memberOf(params.id, params.conversation).setOption(params.option, body.value),
    ),

    route('POST', `${RUN}/cancel`, { body: z.object({ target_slot_id: z.string().nullish() }) }, async (input) =>
      (await load()).cancelRun(input.params.id, input.params.run, input.body.target_slot_id),
    ),
    route('POST', `${RUN}/agents/:slot/pause`, {}, async ({ params }) =>
      (await load()).haltMember(params.id, params.run, params.slot, 'pause'),
    ),
    route('POST', `${RUN}/agents/:slot/cancel`, {}, async ({ params }) =>
      (await load()).haltMember(params.id, params.run, params.slot, 'cancelTurn'),
    ),

    route('GET', `${TEAM}/mailbox`, { query: z.object({ limit: limit(500) }) }, async ({ params, query }) =>
      (await load()).listMail(params.id, query.limit),
    ),
    route('GET', `${TEAM}/tasks`, { query: tasksQuery }, async ({ params, query }) =>
      (await load()).listTasks(params.id, query),
    ),
    route('GET', `${TEAM}/activity`, { query: activityQuery }, async ({ params, query }) =>
      (await load()).listActivity(params.id, query),
    ),

    route('POST', '/api/sidebar/team/:id/archive', {}, async ({ params }) =>
      (await load()).setArchived(params.id, true),
    ),
    route('POST', '/api/sidebar/team/:id/unarchive', {}, async ({ params }) =>
      (await load()).setArchived(params.id, false),
    ),
    route('DELETE', '/api/sidebar/archived/team/:id', {}, async ({ params }) =>
      (await load()).removeArchived(params.id),
    ),
  ];
}
