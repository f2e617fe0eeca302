import { isRecord } from '../values.ts';

/** The backend answered with a status outside 2xx. */
export class BackendHttpError extends Error {
  override readonly name = 'BackendHttpError';
  readonly status: number;
  /** Empty when the answer has none. */
  readonly code: string;
  /** The backend's own words, for people. */
  readonly backendMessage: string;
  readonly details: unknown;
  readonly body: unknown;

  constructor({ method, path, status, body }: { method: string; path: string; status: number; body: unknown }) {
    super(`Backend ${method} ${path} failed (${status}): ${JSON.stringify(body)}`);
    const fields: Record<string, unknown> = isRecord(body) ? body : { error: body };
    this.status = status;
    this.code = typeof fields.code === 'string' ? fields.code : '';
    this.backendMessage = typeof fields.error === 'string' ? fields.error : '';
    this.details = fields.details;
    this.body = body;
  }
}

/** Also true for a copy of such an error that lost its class on the way. */
export function isBackendHttpError(value: unknown): value is BackendHttpError {
  return (
    isRecord(value) &&
    value.name === 'BackendHttpError' &&
    typeof value.status === 'number' &&
    typeof value.code === 'string'
  );
}
