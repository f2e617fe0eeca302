/*
 * Connects the HTTP addresses for assistants, their avatars and their rules with the methods of
 * the assistant service. Each route names the schemas of its input and passes the fields on; the
 * decisions are left to the service. The rules have addresses under `/api/skills`, but the same
 * service answers them.
 */
import { z } from 'zod';
import { bytesAnswer } from '../../base/http/bytes-answer.ts';
import { type Route, route } from '../../base/http/route.ts';
import { mediaTypeOf } from '../files/service.ts';
import { AVATARS_PATH } from './avatar.ts';
import { draftSchema } from './schemas.ts';
import type { AssistantService } from './service.ts';

const localeQuery = z.object({ locale: z.string().optional() });
const rulesAddress = localeQuery.extend({ assistant_id: z.string() });
/**
 * `exact` asks for the stored rules without the fallback to the shipped text.
 */
const rulesWish = rulesAddress.extend({ exact: z.boolean().optional() });
/**
 * The content may be empty: that stores an empty text, whereas the DELETE route removes the stored
 * ones.
 */
const rulesBody = rulesAddress.extend({ content: z.string() });
const stateBody = z.object({ enabled: z.boolean() });
/**
 * The entries stay unknown here, so a malformed one fails alone in `importAll` and does not refuse
 * the whole request.
 */
const importBody = z.object({ assistants: z.array(z.unknown()) });

/**
 * The route that reads rules picks one of two service methods and calls it detached from its
 * object, so neither may use `this`.
 */
export function assistantRoutes(assistants: AssistantService): Route[] {
  return [
    route('GET', '/api/assistants', {}, () => assistants.list()),
    route('POST', '/api/assistants', { body: draftSchema }, ({ body }) => assistants.create(body)),
    route('POST', '/api/assistants/import', { body: importBody }, ({ body }) => assistants.importAll(body.assistants)),
    route('GET', '/api/assistants/:id', { query: localeQuery }, ({ params, query }) =>
      assistants.get(params.id, query.locale),
    ),
    route('PUT', '/api/assistants/:id', { body: draftSchema.partial() }, ({ params, body }) =>
      assistants.update(params.id, body),
    ),
    route('PATCH', '/api/assistants/:id/state', { body: stateBody }, ({ params, body }) =>
      assistants.setEnabled(params.id, body.enabled),
    ),
    route('DELETE', '/api/assistants/:id', {}, ({ params }) => assistants.remove(params.id)),
    route('GET', `${AVATARS_PATH}/:name`, {}, ({ params }) =>
      bytesAnswer(assistants.readAvatar(params.name), mediaTypeOf(params.name)),
    ),
    route('POST', '/api/skills/assistant-rule/read', { body: rulesWish }, ({ body }) =>
      (body.exact ? assistants.readRulesOfLocale : assistants.readRules)(body.assistant_id, body.locale),
    ),
    route('POST', '/api/skills/assistant-rule/write', { body: rulesBody }, ({ body }) =>
      assistants.writeRules(body.assistant_id, body.content, body.locale),
    ),
    route('DELETE', '/api/skills/assistant-rule/:id', {}, ({ params }) => assistants.removeRules(params.id)),
  ];
}
