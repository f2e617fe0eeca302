import type { IncomingMessage } from 'node:http';
import { parseJson } from '../../../common/values.ts';
import { ApiError } from '../errors.ts';

// Edited files and users' themes travel as JSON, so the limit is generous; uploads are streamed instead.
const MAX_JSON_BODY_BYTES = 128 * 1024 * 1024;
// Anyone may reach the public routes, so they must not be able to fill our memory.
const MAX_PUBLIC_BODY_BYTES = 16 * 1024;
// Whatever walks a value runs out of stack at some thousand levels.
const MAX_JSON_DEPTH = 200;

export function readQuery(url: URL): Record<string, string | string[]> {
  return Object.fromEntries(
    [...url.searchParams].map(([key, value]) => {
      const values = url.searchParams.getAll(key);
      return [key, values.length > 1 ? values : value];
    }),
  );
}

export async function readJsonBody(request: IncomingMessage, isPublic: boolean): Promise<unknown> {
  const bytes = await readBody(request, isPublic ? MAX_PUBLIC_BODY_BYTES : MAX_JSON_BODY_BYTES);
  if (bytes.length === 0) return {};
  const body = parseJson(bytes.toString('utf8'));
  if (body === undefined) throw new ApiError('BAD_REQUEST', 'The request body is not JSON');
  if (isNestedDeeperThan(MAX_JSON_DEPTH, body))
    throw new ApiError('BAD_REQUEST', 'The request body is nested too deeply');
  return body;
}

export async function readBody(request: IncomingMessage, limitBytes: number): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let sizeBytes = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    sizeBytes += chunk.length;
    if (sizeBytes > limitBytes) throw new ApiError('PAYLOAD_TOO_LARGE', 'The request body is too large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function isNestedDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((inner) => isNestedDeeperThan(levels - 1, inner));
}
