import type { CanvasRecord, CanvasSummary } from '../common/canvas-protocol.ts';

/** A request that is to outlive the page may carry 64 kB. */
const MAX_KEEPALIVE_BYTES = 60_000;

export const host = {
  list: async (): Promise<CanvasSummary[]> => (await call('GET', '')).json(),
  create: async (name: string): Promise<CanvasSummary> => (await call('POST', '', toJson({ name }))).json(),
  remove: (id: string) => call('DELETE', id),
  read: async <Scene>(id: string): Promise<CanvasRecord & { scene?: Scene }> => (await call('GET', id)).json(),
  save: (id: string, name: string, scene: unknown) => call('PUT', id, toJson({ name, scene })),
  readSource: async (id: string) => (await call('GET', `${id}/source`)).blob(),
  setResult: (id: string, result: Blob | undefined) => call(result ? 'PUT' : 'DELETE', `${id}/result`, result),
};

async function call(method: string, path: string, body?: Blob): Promise<Response> {
  const keepalive = body !== undefined && body.size < MAX_KEEPALIVE_BYTES;
  const response = await fetch(`api/canvases/${path}`, { method, body, keepalive });
  if (!response.ok) throw new Error(`${response.status} ${response.statusText}`);
  return response;
}

function toJson(value: unknown): Blob {
  return new Blob([JSON.stringify(value)], { type: 'application/json' });
}
