import { isRecord } from '../values.ts';

/** One event between processes. It always travels as one JSON text. */
export interface BridgeEvent {
  name: string;
  data?: unknown;
}

export interface ProviderRequest {
  id: string;
  data?: unknown;
}

export const REQUEST_PREFIX = 'subscribe-';
export const ANSWER_PREFIX = 'subscribe.callback-';
/** Sent in place of an answer, with the data {`message`}, so that no caller waits for ever. */
export const FAILURE_PREFIX = 'subscribe.failure-';

/** Sent in place of an event that is too large for a window. */
export const BRIDGE_ERROR_EVENT = 'bridge:error';
export interface OversizeNotice {
  originalEvent: string;
  reason: 'payload_too_large';
  size: number;
}

/** Sent to the backend with the names of the only events that a socket wants. Without it, it gets all. */
export const LISTEN_TO_FRAME = 'realtime.listen-to';

/** Frames that the backend sends to a browser page about its socket. */
export const PING_FRAME = 'ping';
export const PONG_FRAME = 'pong';
export const AUTH_EXPIRED_FRAME = 'realtime.auth-expired';
export const UNRECOVERABLE_ERROR_FRAME = 'realtime.unrecoverable-error';

/** The providers that a remote-access page may call, through `REMOTE_BRIDGE_PATH`. */
export const REMOTE_BRIDGE_NAMES: ReadonlySet<string> = new Set([
  'rezu-account.commerce',
  'media.profiles',
  'media.assets',
  'media.quote',
  'media.jobs',
  'media.generate',
  'media.cancel',
  'media.resume',
  'media.optimizePrompt',
  'media.reasoning',
  'webui.get-status',
]);
export const REMOTE_BRIDGE_PATH = '/api/remote/bridge';
export const REMOTE_FAILURE_ANSWER = { success: false, ok: false, error: 'Remote operation unavailable' } as const;

export function isBridgeEvent(value: unknown): value is BridgeEvent {
  return isRecord(value) && typeof value.name === 'string';
}

export function isProviderRequest(value: unknown): value is ProviderRequest {
  return isRecord(value) && typeof value.id === 'string';
}

/** The provider that an event asks for; nothing for any other event. */
export function requestedProvider(eventName: string): string | undefined {
  return eventName.startsWith(REQUEST_PREFIX) ? eventName.slice(REQUEST_PREFIX.length) : undefined;
}

export function answerEventName(provider: string, callId: string): string {
  return ANSWER_PREFIX + provider + callId;
}

export function failureEvent(provider: string, callId: string, message: string): BridgeEvent {
  return { name: FAILURE_PREFIX + provider + callId, data: { message } };
}

export function isProviderEvent(eventName: string): boolean {
  return [REQUEST_PREFIX, ANSWER_PREFIX, FAILURE_PREFIX].some((prefix) => eventName.startsWith(prefix));
}
