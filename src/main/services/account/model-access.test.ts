/*
 * Runs a real model gateway over HTTP between test callers and a test account service, and checks
 * what each key may reach, how budgets are spent and how failures come back. `start` signs a user
 * in, hands the signed-in client to the gateway as its upstream and returns helpers bound to both.
 * A typical test opens a task with the host's key, calls as the conversation's agent with a key
 * derived from it, and compares the refusal code. The service is steered through its `state` and
 * `account`, and its records then show which calls were counted.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { type TestContext, test } from 'node:test';
import { PASSWORD, startAccountService } from '../../../../test/support/account-service.ts';
import { startModelGateway } from '../model-gateway/gateway.ts';
import { createAccountClient } from './client.ts';

async function start(context: TestContext) {
  const service = await startAccountService();
  const account = service.add('ada');
  const client = createAccountClient(service.origin);
  const tokens = await client.signIn({ username: 'ada', password: PASSWORD });
  const api = client.signedIn(tokens, { onRenewed: async () => {}, onExpired() {} });
  const gateway = await startModelGateway({
    upstream: api,
    callMediaTool: async () => ({}),
    onBalanceChanged() {},
  });
  // The gateway closes first, while the service can still answer whatever closing sends. `finally`
  // stops the service even when closing fails.
  context.after(() => gateway.close().finally(service.stop));
  const { baseURL, apiKey } = gateway.access;

  function send(key: string, call: string, body: object = { model: 'small' }): Promise<Response> {
    const [method, path] = call.split(' ');
    // `call` is a method and a path with one space between them. The body goes along with DELETE
    // too; GET would not work here, since fetch refuses a body with it.
    return fetch(baseURL + path, { method, headers: { authorization: `Bearer ${key}` }, body: JSON.stringify(body) });
  }

  /** "ok", or the code of the refusal. */
  async function outcomeOf(key: string, call = 'POST /responses', body?: object): Promise<string> {
    // The HTTP status plays no part: an answer without `error.code` counts as "ok", and one that
    // is not JSON makes the helper throw.
    return JSON.parse(await (await send(key, call, body)).text()).error?.code ?? 'ok';
  }

  /** Gives the key of the conversation's agent. */
  async function openTask(id: string, conversationId = 'chat'): Promise<string> {
    // The answer is not looked at, so a task that failed to open shows only in the calls that
    // follow.
    await send(apiKey, 'POST /tasks', { id, conversationId, model: 'small', workspace: '/' });
    // The conversation's id, a dot, and the HMAC of that id under the host's key. The test can
    // thus work the key out itself, and a changed id no longer fits its signature.
    return `${conversationId}.${createHmac('sha256', apiKey).update(conversationId).digest('hex')}`;
  }

  const release = async (id: string) => (await send(apiKey, `DELETE /tasks/${id}`)).json();
  return { service, account, api, gateway, apiKey, send, outcomeOf, openTask, release };
}

test("an agent's key opens text models within its own open budget, and nothing else", async (t) => {
  const { account, outcomeOf, openTask, release } = await start(t);
  const key = await openTask('turn');
  await openTask('other turn', 'other');
  // The third key puts the signature of `chat` behind the name `other`. That conversation has an
  // open task as well, so only the signature can be the ground for refusal.
  for (const forged of ['', 'guess', key.replace('chat', 'other'), 'chat.']) {
    assert.equal(await outcomeOf(forged), 'account_session_expired', forged);
  }
  // These are tried while the agent's budget is open, so it is the call that is refused and not a
  // missing task.
  for (const call of ['POST /images/generations', 'POST /tasks', 'DELETE /tasks', 'POST /tasks/turn/media']) {
    assert.equal(await outcomeOf(key, call), 'task_run_not_authorized', call);
  }
  assert.equal(await outcomeOf(key), 'ok');
  await release('turn');
  // The signature still fits after the release, hence a different code from that of the forged
  // keys: the agent is known, but has no open budget.
  assert.equal(await outcomeOf(key), 'task_run_not_authorized');
  // One call was answered with "ok", and the refused ones before and after it have left no usage.
  assert.equal(account.usage.length, 1);
});

test("not even the host's key leads to the account's other calls", async (t) => {
  const { apiKey, outcomeOf } = await start(t);
  // `..%2f` is not a dot segment for the URL parser, so fetch sends it as written and the gateway
  // has to refuse it. The last call has a known path, but the wrong method.
  for (const call of ['POST /api/redemptions', 'POST /responses/..%2f..%2fapi/auth/logout', 'PUT /responses']) {
    assert.equal(await outcomeOf(apiKey, call), 'not_found', call);
  }
});

test('calls side by side cannot pass the limit of a budget, and the receipt says why the task stopped', async (t) => {
  const { service, account, outcomeOf, openTask, release } = await start(t);
  service.state.budget.model_calls = 2;
  const key = await openTask('turn');
  // The four calls do not wait for each other. If the gateway raised its count only after an
  // answer, more than two would get through a limit of 2.
  const outcomes = await Promise.all([1, 2, 3, 4].map(() => outcomeOf(key)));
  assert.equal(outcomes.filter((outcome) => outcome === 'ok').length, 2);
  assert.equal(account.usage.length, 2);
  assert.partialDeepStrictEqual(await release('turn'), {
    refusal: 'task_execution_limit_reached',
    model_calls_used: 2,
    model_calls_remaining: 0,
  });
});

test('a failure of the service reaches the agent as a code, and uses up no call', async (t) => {
  const { service, account, outcomeOf, openTask, release } = await start(t);
  const key = await openTask('turn');
  assert.equal(await outcomeOf(key, undefined, { model: 'unknown' }), 'model_unavailable');
  // The three answers carry the same code in their body, yet it is expected back only for 400. For
  // 429 and 503 the status decides.
  for (const [status, code] of [
    [429, 'model_rate_limited'],
    [503, 'model_request_failed'],
    [400, 'context_too_long'],
  ] as const) {
    const body = JSON.stringify({ error: { code: 'context_too_long' } });
    service.state.answerModel = async (_, response) => response.writeHead(status).end(body);
    assert.equal(await outcomeOf(key), code);
  }
  // `answerModel` still answers 400 from the last round, so a call that got as far as the model
  // would give `context_too_long`.
  account.quota = 0;
  assert.equal(await outcomeOf(key), 'orvel_credits_insufficient');
  service.state.isDown = true;
  assert.equal(await outcomeOf(key), 'account_service_unavailable');
  assert.partialDeepStrictEqual(await release('turn'), { model_calls_used: 1 });
});

test('an answer that outgrows every list is not read to its end', async (t) => {
  const { account, api } = await start(t);
  // The signature alone is 8,388,608 characters long. The profile is asked for through the client
  // itself, without the gateway.
  account.profile.signature = 'x'.repeat(8 * 1024 * 1024);
  await assert.rejects(api.getProfile(), { code: 'answer_too_large' });
});

test('calls that meet a lapsed token share one renewal', async (t) => {
  const { service, outcomeOf, openTask } = await start(t);
  const key = await openTask('turn');
  // The task is opened before the tokens lapse, so its own call cannot cause the renewal that is
  // counted below.
  service.accessTokens.clear();
  assert.deepEqual(await Promise.all([outcomeOf(key), outcomeOf(key), outcomeOf(key)]), ['ok', 'ok', 'ok']);
  assert.equal(service.state.renewalCount, 1);
});

test('an answer streams, and closing breaks it off on both sides and releases the budgets', async (t) => {
  const { service, gateway, send, openTask } = await start(t);
  // Hands the service's side of the connection to the test, which can then watch it close.
  const answering = Promise.withResolvers<ServerResponse>();
  service.state.answerModel = async (_, response) => {
    // The response is never ended here, so the stream stays open until closing the gateway breaks
    // it.
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: first\n\n');
    answering.resolve(response);
  };
  const key = await openTask('turn');
  const reader = (await send(key, 'POST /responses')).body?.getReader();
  assert.ok(reader);
  assert.match(new TextDecoder().decode((await reader.read()).value), /first/);

  // The array is built in order: the wait for `close` and the pending read are both in place
  // before the gateway starts to close, so neither event can be missed.
  await Promise.all([once(await answering.promise, 'close'), assert.rejects(reader.read()), gateway.close()]);
  assert.equal(service.budgets.size, 0);
  await assert.rejects(send(key, 'POST /responses'));
});
