import { type BridgeProvider, callEndpoint, trustPeer } from '../bridge/endpoints.ts';
import type { HttpMethod } from './exchange.ts';
import { httpRequest, type RequestOptions } from './request.ts';

type Path<Params> = string | ((params: Params) => string);
type BodyMapper<Params> = (params: Params) => unknown;

/** A body that the backend alone gives a form. */
export type OpenParams = Record<string, unknown>;

/** The body mapper of a request that sends none. */
export const noBody = () => undefined;

export function httpGet<Result, Params = void>(path: Path<Params>, options?: RequestOptions) {
  return describe<Result, Params>('GET', path, noBody, () => options);
}

/** Without a mapper the parameters are the body; so it is for PUT and PATCH. */
export function httpPost<Result = void, Params = void>(path: Path<Params>, toBody?: BodyMapper<Params>) {
  return describe<Result, Params>('POST', path, toBody);
}

export function httpPut<Result = void, Params = void>(
  path: Path<Params>,
  toBody?: BodyMapper<Params>,
  toOptions?: (params: Params) => RequestOptions | undefined,
) {
  return describe<Result, Params>('PUT', path, toBody, toOptions);
}

export function httpPatch<Result = void, Params = void>(path: Path<Params>, toBody?: BodyMapper<Params>) {
  return describe<Result, Params>('PATCH', path, toBody);
}

export function httpDelete<Result = void, Params = void>(path: Path<Params>) {
  return describe<Result, Params>('DELETE', path, noBody);
}

/** An endpoint that the backend does not have. */
export function httpStub<Result>(name: string, answer: Result): BridgeProvider<Result> {
  return callEndpoint(async () => {
    console.warn(`[httpBridge] stub: ${name} not yet implemented in backend`);
    return answer;
  });
}

/** The body mapper of a request whose `id` travels in the path only. */
export function withoutId({ id: _id, ...fields }: { id: string }): unknown {
  return fields;
}

function describe<Result, Params>(
  method: HttpMethod,
  path: Path<Params>,
  toBody: BodyMapper<Params> = (params) => params,
  toOptions?: (params: Params) => RequestOptions | undefined,
): BridgeProvider<Result, Params> {
  return callEndpoint(async (params) => {
    const address = typeof path === 'string' ? path : path(params);
    return trustPeer(await httpRequest(method, address, toBody(params), toOptions?.(params)));
  });
}
