/*
 * Answers requests on a loopback server and passes model calls on to the account's service. The
 * key of a request decides what it may do: the gateway's own key reaches models, media status and
 * the tasks, while a key derived for a conversation reaches only text calls, and only while that
 * conversation has an open task. Such calls go through spend, which keeps count on the task, and
 * then through relay, which streams the reply back. Failures travel as thrown errors to the
 * server's catch, which writes them out as a code with a status.
 */
import { createHmac } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import { errorMessage, parseJson } from '../../../common/values.ts';
import { refuseWith as json } from '../../base/http/refusal.ts';
import { createToken, isSameToken, readBody, startLoopbackServer } from '../../base/http/server.ts';
import { createTasks, type Task } from './tasks.ts';
import { Refusal, toRefusal, type Upstream } from './upstream.ts';

/** Four references of the largest size, as text. */
const MAX_BODY_BYTES = 128 * 1024 * 1024;
const MAX_REFUSAL_BYTES = 1024 * 1024;
const TEXT_CALL = /^POST \/(responses(\/compact)?|chat\/completions)$/;
/**
 * Open to the gateway's own key only; a conversation's key is held to the text calls above.
 */
const MEDIA_CALL = /^GET \/contents\/generations\/tasks\/[\w%-]+$/;

const taskSchema = z.object({ id: z.string(), conversationId: z.string(), model: z.string(), workspace: z.string() });
const toolCallSchema = z.object({ tool: z.string(), input: z.unknown() });
const failureSchema = z.object({ error: z.object({ code: z.string() }) });

export interface GatewayParts {
  upstream: Upstream;
  callMediaTool(task: Task, tool: string, input: unknown): Promise<unknown>;
  onBalanceChanged(): void;
}

export type ModelGateway = Awaited<ReturnType<typeof startModelGateway>>;

/**
 * The only way to the account's models, for one sign-in; the account's token never passes it. Its key serves the host
 * and the backend. An agent gets a key derived for its conversation, which works only within an open budget.
 */
export async function startModelGateway({ upstream, callMediaTool, onBalanceChanged }: GatewayParts) {
  // Made anew for each gateway. Conversation keys are derived from it, so they stop working
  // together with it.
  const apiKey = createToken();
  const tasks = createTasks(upstream, onBalanceChanged);
  let closed: Promise<void> | undefined;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const key = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    const conversationId = readConversationId(key);
    if (!conversationId && !isSameToken(key, apiKey)) throw new Refusal('account_session_expired', 401);
    // The query is dropped: "/v1/responses?x=1" becomes "/responses". A path outside "/v1/"
    // becomes empty and matches no call.
    const path = /^\/v1(\/[^?]*)/.exec(request.url ?? '')?.[1] ?? '';
    const call = `${request.method} ${path}`;
    const body = await readBody(request, MAX_BODY_BYTES);
    if (!body) throw new Refusal('model_request_failed', 413);

    if (conversationId) {
      // A call of another kind and a conversation without an open task end in the same refusal.
      const task = TEXT_CALL.test(call) && tasks.findOf(conversationId);
      if (!task) throw new Refusal('task_run_not_authorized');
      return spend(task, () => relay(request, response, { path, body, budgetId: task.budget.id }));
    }
    if (TEXT_CALL.test(call) || MEDIA_CALL.test(call)) return relay(request, response, { path, body });
    json(response, 200, (await manageTasks(call, parseJson(body.toString()))) ?? {});
  }

  // A conversation's key is its id, a dot, and the HMAC of the id in hex. The last dot divides
  // them, so the id may contain dots itself. A key without a dot gives an empty id and fails the
  // comparison.
  function readConversationId(key: string): string | undefined {
    const id = key.slice(0, Math.max(key.lastIndexOf('.'), 0));
    return isSameToken(key, `${id}.${createHmac('sha256', apiKey).update(id).digest('hex')}`) ? id : undefined;
  }

  async function manageTasks(call: string, body: unknown): Promise<unknown> {
    if (call === 'POST /tasks') return tasks.open(taskSchema.parse(body));
    if (call === 'DELETE /tasks') return tasks.releaseAll();
    // The id is read loosely, and the full call is then compared again, so that "DELETE
    // /tasks/x/media" ends as not found and does not release "x".
    const [, id = ''] = /^\w+ \/tasks\/([^/]+)/.exec(call) ?? [];
    if (call === `DELETE /tasks/${id}`) return tasks.release(id);
    if (call !== `POST /tasks/${id}/media`) throw new Refusal('not_found', 404);
    const { tool, input } = toolCallSchema.parse(body);
    return callMediaTool(tasks.require(id), tool, input);
  }

  async function spend(task: Task, callModel: () => Promise<void>): Promise<void> {
    // Checked and counted before anything is awaited, so that calls running side by side cannot
    // share the last place. With a budget of 2 and both used, a third raises the count to 3, is
    // refused and brings it back to 2.
    const hasRoom = task.callsUsed < task.budget.model_calls;
    task.callsUsed += 1;
    task.refusal = undefined;
    try {
      if (!hasRoom) throw new Refusal('task_execution_limit_reached');
      await callModel();
    } catch (error) {
      // A call that throws is not counted. One whose caller left, or whose error reply was passed
      // on as it came, does not throw and stays counted.
      task.callsUsed -= 1;
      // Kept for the receipt that release returns; the next call clears it.
      if (error instanceof Refusal) task.refusal = error.message;
      throw error;
    }
  }

  async function relay(
    { method = 'POST', headers }: IncomingMessage,
    response: ServerResponse,
    { body, ...target }: { path: string; body: Buffer; budgetId?: string },
  ): Promise<void> {
    const departure = new AbortController();
    const { signal } = departure;
    // Stops the request upstream when the caller leaves. After a finished answer the event comes
    // too, but then there is nothing left to stop.
    response.once('close', () => departure.abort());
    const sent = method === 'GET' ? {} : { body, contentType: headers['content-type'] };
    // The error for a failure without a code of its own. It changes once a reply has begun, so it
    // tells a service that was not reached from one that broke off.
    let failure = new Refusal('account_service_unavailable', 502);
    try {
      const reply = await upstream.relay({ ...target, ...sent, method, signal });
      failure = new Refusal('model_request_interrupted', 502);
      // Undefined means that the reply was good, and an empty text that it was refused without a
      // readable body. Later checks therefore compare with undefined.
      const refused = reply.ok ? undefined : ((await readBody(reply.body, MAX_REFUSAL_BYTES))?.toString() ?? '');
      // A 402 becomes a refusal with a code of the gateway's own. A 400 with an unlisted code
      // gives none, and its status and text go to the caller unchanged.
      const refusal =
        refused !== undefined && toRefusal(reply.status, failureSchema.safeParse(parseJson(refused)).data?.error.code);
      if (refusal) throw refusal;
      response.writeHead(reply.status, { 'content-type': reply.headers.get('content-type') ?? 'application/json' });
      // The stream leaves the response open, since the next line ends it in both cases.
      if (refused === undefined && reply.body) await pipeline(reply.body, response, { end: false });
      response.end(refused);
    } catch (error) {
      if (error instanceof Refusal) throw error;
      // A caller that has left needs no answer, and was not refused.
      if (!signal.aborted) throw failure;
    } finally {
      // Also after a failure or a departed caller, as credits may have been spent by then. A GET
      // only asks for a status.
      if (method !== 'GET') onBalanceChanged();
    }
  }

  const server = await startLoopbackServer('[Orvel]', (request, response) =>
    answer(request, response).catch((error: unknown) => {
      // Errors other than refusals, such as a body that does not fit its schema, get a 400, after
      // which agents do not try again.
      const message = errorMessage(error);
      json(response, error instanceof Refusal ? error.status : 400, { error: { code: message, message } });
    }),
  );

  // Closing twice yields the same promise. The tasks are released only after the server has
  // stopped, so that no request opens another one behind them.
  return {
    access: { baseURL: `${server.origin}/v1`, apiKey },
    /** Breaks off what it is relaying, and releases the budgets. */
    close: () => (closed ??= server.stop().then(tasks.releaseAll)),
  };
}
