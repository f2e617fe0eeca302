import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import { baseUrlOf, splitKeys } from '../../../common/models/protocols.ts';
import type { ModelSelection } from '../../../common/records/model.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { createToken, isSameToken, readBody, startLoopbackServer } from '../../base/http/server.ts';
import { parseInput } from './input.ts';
import { openSealedFile } from './sealed-file.ts';

const MAX_REQUEST_BYTES = 64 * 1024 * 1024;
const PATHS = ['/chat/completions', '/responses'];

const choiceSchema = z.object({
  providerId: z.string(),
  model: z.string().min(1),
  effort: z.enum(['auto', 'low', 'medium', 'high', 'xhigh']),
});
const stateSchema = z.object({ port: z.number(), routes: z.array(choiceSchema.extend({ token: z.string() })) });

/**
 * A proxy that adds a reasoning effort to a model's requests. A token stands for one model with one effort. Address
 * and key are the provider's as they are at each request, never what a window has sent.
 */
export async function createReasoningRelay(folder: string, listProviders: () => Promise<ModelProvider[]>) {
  const file = openSealedFile(folder, 'reasoning.enc.json');
  const { port, routes } = stateSchema.parse((await file.read()) ?? { port: 0, routes: [] });
  const inTurn = createSerialQueue();

  async function relay(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const route = routes.find(({ token }) => isSameToken(request.headers.authorization, `Bearer ${token}`));
    if (!route) return response.writeHead(401).end();
    const provider = (await listProviders()).find(({ id, enabled }) => enabled && id === route.providerId);
    const baseUrl = provider && baseUrlOf(provider, 'openai');
    const path = PATHS.find((each) => request.url === `/v1${each}`);
    if (!baseUrl || !path || request.method !== 'POST') return response.writeHead(404).end();
    const body = parseJson((await readBody(request, MAX_REQUEST_BYTES))?.toString() ?? '');
    if (!isRecord(body)) return response.writeHead(400).end();

    const stopper = new AbortController();
    response.once('close', () => stopper.abort());
    const answer = await fetch(provider.is_full_url ? baseUrl : baseUrl + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${splitKeys(provider.api_key)[0] ?? ''}` },
      body: JSON.stringify({ ...body, ...toEffortFields(path, body, route.effort), model: route.model }),
      signal: stopper.signal,
    });
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'application/json' });
    return answer.body ? pipeline(answer.body, response) : response.end();
  }

  const server = await startLoopbackServer('[Reasoning adapter]', relay, port);

  return {
    stop: server.stop,
    async set(selection: ModelSelection, effort: string): Promise<ModelSelection> {
      const choice = parseInput(choiceSchema, { providerId: selection.id, model: selection.use_model, effort });
      const known = routes.find(
        (route) => route.providerId === choice.providerId && route.model === choice.model && route.effort === effort,
      );
      const route = known ?? { ...choice, token: createToken() };
      if (!known) routes.push(route);
      await inTurn(() => file.write({ port: server.port, routes }));
      return { ...selection, base_url: `${server.origin}/v1`, api_key: route.token };
    },
  };
}

function toEffortFields(path: string, { reasoning }: Record<string, unknown>, effort: string) {
  if (effort === 'auto') return {};
  if (path === '/chat/completions') return { reasoning_effort: effort };
  return { reasoning: { ...(isRecord(reasoning) && reasoning), effort } };
}
