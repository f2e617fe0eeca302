import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { chosenIdSchema } from '../../data/conversations/schemas.ts';
import { fileRefSchema } from '../../data/files/service.ts';
import type { SessionService } from './service.ts';

const draftSchema = z.object({
  content: z.string(),
  files: z.array(z.union([z.string(), fileRefSchema])).optional(),
  sessions: z.array(z.object({ id: z.string() })).optional(),
  artifact_references: z.array(z.object({ artifact_id: z.string(), version_id: z.string() })).optional(),
  inject_skills: z.array(z.string()).optional(),
  msg_id: chosenIdSchema.optional(),
});

const elicitationSchema = z.discriminatedUnion('action', [
  z.object({ action: z.literal('accept'), content: z.record(z.string(), z.unknown()) }),
  z.object({ action: z.literal('decline') }),
]);

const confirmSchema = z.object({
  data: z.union([
    z.string(),
    z.object({ value: z.string(), time_zone: z.string().optional(), reason: z.string().optional() }),
    z.object({ elicitation: elicitationSchema }),
  ]),
});

const askAnswerSchema = z.union([
  z.object({ decline: z.literal(true) }).transform(() => ({ elicitation: { action: 'decline' as const } })),
  z.object({
    answers: z.array(z.object({ id: z.string().optional(), question: z.string(), labels: z.array(z.string()) })),
  }),
]);

const approvalQuery = z.object({ action: z.string(), command_type: z.string().optional() });

const ONE = '/api/conversations/:id';

export function sessionRoutes(sessions: SessionService): Route[] {
  return [
    route('POST', '/api/agents/kestrix/prepare', {}, sessions.prepareEngine),

    route('GET', '/api/conversations/active-count', {}, sessions.countActive),
    route('GET', '/api/conversations/active', {}, sessions.listActive),
    route('POST', '/api/conversations/cancel-all', {}, sessions.cancelAll),

    route('POST', `${ONE}/messages`, { body: draftSchema }, ({ params, body }) => sessions.send(params.id, body)),
    route('POST', `${ONE}/cancel`, { body: z.object({ turn_id: z.string().nullish() }) }, ({ params, body }) =>
      sessions.cancel(params.id, body.turn_id ?? undefined),
    ),
    route('POST', `${ONE}/fork`, { body: z.object({ message_id: z.string() }) }, ({ params, body }) =>
      sessions.fork(params.id, body.message_id),
    ),
    route('POST', `${ONE}/side-question`, { body: z.object({ question: z.string() }) }, ({ params, body, signal }) =>
      sessions.askSideQuestion(params.id, body.question, signal),
    ),

    route('POST', `${ONE}/runtime/ensure`, {}, ({ params }) => sessions.warmUp(params.id)),
    route('POST', `${ONE}/runtime/restart`, {}, ({ params }) => sessions.restart(params.id)),
    route('POST', `${ONE}/reset`, {}, ({ params }) => sessions.reset(params.id)),
    route('POST', `${ONE}/active-lease`, {}, ({ params }) => sessions.renewLease(params.id)),
    route('PUT', `${ONE}/config-options/:option`, { body: z.object({ value: z.string() }) }, ({ params, body }) =>
      sessions.setOption(params.id, params.option, body.value),
    ),
    route('GET', `${ONE}/slash-commands`, {}, ({ params }) => sessions.listCommands(params.id)),
    route('GET', `${ONE}/usage`, {}, ({ params }) => sessions.getUsage(params.id)),

    route('GET', `${ONE}/confirmations`, {}, ({ params }) => sessions.listConfirmations(params.id)),
    route('POST', `${ONE}/confirmations/:call/confirm`, { body: confirmSchema }, ({ params, body }) =>
      typeof body.data === 'object' && 'reason' in body.data && body.data.reason
        ? sessions.correct(params.id, params.call, body.data.reason)
        : sessions.answer(params.id, params.call, body.data),
    ),
    route('GET', `${ONE}/approvals/check`, { query: approvalQuery }, ({ params, query }) =>
      sessions.checkApproval(params.id, query),
    ),
    route('POST', `${ONE}/asks/:request/answer`, { body: askAnswerSchema }, ({ params, body }) =>
      sessions.answer(params.id, params.request, body),
    ),
    route('POST', `${ONE}/terminals/:terminal/kill`, {}, ({ params }) =>
      sessions.killTerminal(params.id, params.terminal),
    ),
  ];
}
