import { agent, type McpServer, PROTOCOL_VERSION, RequestError } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import {
  CHECK_APPROVAL_METHOD,
  checkApprovalSchema,
  IS_WORKING_METHOD,
  isWorkingSchema,
  ownPart,
  promptMetaSchema,
  SELECT_MODEL_METHOD,
  selectModelSchema,
  sessionMetaSchema,
} from '../../base/acp/kestrix-contract.ts';
import { ModelError } from './model/failure.ts';
import { createJournals, entriesToFork, type Journal } from './session/journal.ts';
import { type Session, startSession } from './session/session.ts';
import { createBackground } from './tools/background.ts';

const INTERNAL_ERROR = -32603;

interface SessionRequest {
  cwd: string;
  mcpServers?: McpServer[];
  _meta?: unknown;
}

/** The protocol's methods over the sessions kept in `folder`. */
export function createEngine(folder: string) {
  const journals = createJournals(folder);
  // Promises, so that a session can already be closed while its MCP servers start, or its former self ends.
  const sessions = new Map<string, Promise<Session>>();

  function start(journal: Journal, { cwd, mcpServers = [], _meta }: SessionRequest, background = createBackground()) {
    return startSession(journal, cwd, mcpServers, readMeta(sessionMetaSchema, _meta).model, background);
  }

  /** What the former session has left running goes on in the new one. */
  async function renew(former: Promise<Session>, request: SessionRequest): Promise<Session> {
    const { journal, background, stop } = await former;
    await stop({ keepsBackground: true });
    return start(journal, request, background);
  }

  async function register(sessionId: string, starting: Promise<Session>) {
    sessions.set(sessionId, starting);
    const { configOptions, mcpStatuses } = await starting;
    return { sessionId, configOptions: configOptions(), _meta: { kestrix: { mcpStatuses } } };
  }

  const open = (journal: Journal, request: SessionRequest) => register(journal.sessionId, start(journal, request));

  async function close(sessionId: string): Promise<void> {
    const session = sessions.get(sessionId);
    sessions.delete(sessionId);
    await (await session)?.stop();
  }

  const requireOpen = (sessionId: string) => sessions.get(sessionId) ?? notFound(sessionId);
  const requireJournal = (sessionId: string) => journals.find(sessionId) ?? notFound(sessionId);

  const app = agent({ name: 'kestrix' })
    .onRequest('initialize', () => ({
      protocolVersion: PROTOCOL_VERSION,
      agentInfo: { name: 'kestrix', version: '1' },
      agentCapabilities: {
        promptCapabilities: { image: true, embeddedContext: true },
        mcpCapabilities: { http: true, sse: true },
        sessionCapabilities: { resume: {}, fork: {}, close: {}, delete: {} },
      },
    }))
    .onRequest('session/new', ({ params }) => open(journals.create(), params))
    .onRequest('session/resume', ({ params }) => {
      const { sessionId } = params;
      const former = sessions.get(sessionId);
      return former ? register(sessionId, renew(former, params)) : open(requireJournal(sessionId), params);
    })
    .onRequest('session/fork', ({ params }) => {
      const { throughTurnId } = readMeta(sessionMetaSchema, params._meta);
      const entries = entriesToFork(requireJournal(params.sessionId).entries, throughTurnId);
      if (!entries) throw RequestError.invalidParams(undefined, 'The session has no such turn');
      return open(journals.create(entries), params);
    })
    .onRequest('session/close', ({ params }) => close(params.sessionId))
    .onRequest('session/delete', async ({ params }) => {
      await close(params.sessionId);
      journals.remove(params.sessionId);
    })
    .onRequest('session/set_config_option', async ({ params }) => ({
      configOptions: (await requireOpen(params.sessionId)).setOption(params.configId, params.value),
    }))
    .onRequest(SELECT_MODEL_METHOD, selectModelSchema, async ({ params }) => ({
      configOptions: (await requireOpen(params.sessionId)).selectModel(params.model),
    }))
    .onRequest(CHECK_APPROVAL_METHOD, checkApprovalSchema, async ({ params }) => ({
      approved: await (await requireOpen(params.sessionId)).isApproved(params.action, params.command),
    }))
    .onRequest(IS_WORKING_METHOD, isWorkingSchema, async ({ params }) => ({
      isWorking: await (await requireOpen(params.sessionId)).isWorking(),
    }))
    .onRequest('session/prompt', async ({ params, client }) => {
      const session = await requireOpen(params.sessionId);
      try {
        return await session.prompt(params.prompt, readMeta(promptMetaSchema, params._meta), client);
      } catch (error) {
        if (error instanceof ModelError)
          throw new RequestError(INTERNAL_ERROR, error.message, { kestrix: error.failure });
        throw error;
      }
    })
    .onNotification('session/cancel', async ({ params }) => (await sessions.get(params.sessionId))?.cancel());

  return { app, stop: () => Promise.all([...sessions.keys()].map(close)) };
}

function readMeta<Meta>(schema: z.ZodType<Meta>, meta: unknown): Meta {
  const parsed = schema.safeParse(ownPart(meta) ?? {});
  if (!parsed.success) throw RequestError.invalidParams(undefined, z.prettifyError(parsed.error));
  return parsed.data;
}

function notFound(sessionId: string): never {
  throw RequestError.resourceNotFound(`session ${sessionId}`);
}
