import { APICallError, TypeValidationError, UnsupportedFunctionalityError } from 'ai';
import { AnswerTooLargeError } from '../../../../common/limited-fetch.ts';
import { findReason, isPage } from '../../../../common/models/refusal.ts';
import { errorMessage, isRecord, rootMessage } from '../../../../common/values.ts';
import type { ProviderFailure } from '../../../base/acp/kestrix-contract.ts';
import { withoutSecrets } from '../../../base/secrets/service.ts';

type CauseIn<Code> = Code extends `USER_LLM_PROVIDER_${infer Name}` ? Name : never;
type Cause = CauseIn<ProviderFailure['code']> | 'BROKE_OFF';
type Advice = Pick<ProviderFailure, 'retryable' | 'resolution'>;

const MAX_MESSAGE_LENGTH = 1_000;

const RETRY: Advice = { retryable: true, resolution: { kind: 'retry' } };
const inSettings = (kind: Advice['resolution']['kind'], retryable = false): Advice => ({
  retryable,
  resolution: { kind, target: 'provider_settings' },
});

const ADVICE: Record<Cause, Advice> = {
  AUTH_FAILED: inSettings('check_provider_credentials'),
  PERMISSION_DENIED: inSettings('check_provider_credentials'),
  BILLING_REQUIRED: inSettings('check_provider_billing'),
  CONFIG_ERROR: inSettings('check_provider_base_url'),
  ENDPOINT_NOT_FOUND: inSettings('check_provider_base_url'),
  NETWORK_ERROR: inSettings('check_provider_base_url', true),
  MODEL_NOT_FOUND: inSettings('change_model'),
  UNSUPPORTED_MODEL: inSettings('change_model'),
  INVALID_REQUEST: inSettings('change_model'),
  INVALID_TOOL_SCHEMA: inSettings('change_model'),
  CONTEXT_TOO_LARGE: { retryable: false, resolution: { kind: 'reduce_context', target: 'new_conversation' } },
  RATE_LIMITED: RETRY,
  TIMEOUT: RETRY,
  GATEWAY_ERROR: RETRY,
  EMPTY_RESPONSE: RETRY,
  ENDLESS_RESPONSE: inSettings('change_model', true),
  BROKE_OFF: RETRY,
};

/** With these a provider may be well again in a minute, when the library thinks so too. */
const PASSING_CAUSES: Cause[] = ['RATE_LIMITED', 'TIMEOUT', 'GATEWAY_ERROR', 'NETWORK_ERROR'];

const CAUSES_OF_THE_KEY: Cause[] = ['AUTH_FAILED', 'PERMISSION_DENIED', 'BILLING_REQUIRED', 'RATE_LIMITED'];

/** What models without eyes say to a picture, and not what is said of one that is too large or of an odd format. */
const BLIND =
  /(images?|image_url|image input|vision|multi-?modal)['"`]? .{0,30}(not (supported|enabled)|only supported)|(not support|unsupported|found that support|unknown variant).{0,30}(image|vision|multi-?modal)|not a multi-?modal|at most 0 image|content.{0,20} (must|should) be a (valid )?string/i;
const ODD_PICTURE = /format|media.?type|mime|dimension|pixel|image.(size|type)|image is valid/i;

/** The test beside this has each provider's own sentence, and those that only sound like it. */
const TOO_LONG =
  /context.(length|window|size|limit)|(prompt|input|request|body|message)s? (is |are )?too (long|large)|(prompt|input)\b.{0,40} exceeds?\b|exceed.{0,20} (token limit|message tokens)|reduce the length|maximum prompt length|range of input length|max_new_tokens. must/i;

// Providers agree on few status codes, so their words are asked first.
const CAUSES_BY_WORDS: [RegExp, Cause][] = [
  [/insufficient.(quota|balance|credit)|exceeded your current quota|credit balance/i, 'BILLING_REQUIRED'],
  [TOO_LONG, 'CONTEXT_TOO_LARGE'],
  [/api.key not valid|invalid.api.key/i, 'AUTH_FAILED'],
  [/invalid schema for|input_schema|function_declarations/i, 'INVALID_TOOL_SCHEMA'],
  [
    /(not support|unsupported|found that support).{0,30}(tool|function|image)|image.{0,20}not supported|not a chat model/i,
    'UNSUPPORTED_MODEL',
  ],
  [/model\b.*(not.found|not exist)|(unknown|invalid|no such) model|^model: /i, 'MODEL_NOT_FOUND'],
  // Local servers tell these as faults of their own. The second comes from the template of a model.
  [/requires more.{0,10} memory/i, 'UNSUPPORTED_MODEL'],
  [/roles must alternate|jinja|at (row|line) \d+, column/i, 'INVALID_REQUEST'],
  [/timed? ?out/i, 'TIMEOUT'],
  [/stream ended without/i, 'BROKE_OFF'],
];

const CAUSES_BY_STATUS: Record<number, Cause> = {
  401: 'AUTH_FAILED',
  402: 'BILLING_REQUIRED',
  403: 'PERMISSION_DENIED',
  404: 'ENDPOINT_NOT_FOUND',
  405: 'ENDPOINT_NOT_FOUND',
  408: 'TIMEOUT',
  413: 'CONTEXT_TOO_LARGE',
  429: 'RATE_LIMITED',
  504: 'TIMEOUT',
};

interface Particulars {
  status?: number;
  isPassing?: boolean;
  retryAfterMs?: number;
}

/** A request to a model that gave no answer. It has no `cause`, since the libraries' errors hold the whole request. */
export class ModelError extends Error {
  readonly failure: ProviderFailure;
  /** Another key may fare better. */
  readonly isKeyRefused: boolean;
  /** It was the bytes that were too many, not the words. Pictures are nearly all of them. */
  readonly hasTooManyBytes: boolean;
  /** The same request may succeed in a while. */
  readonly isPassing: boolean;
  /** When the provider wants to be asked again. */
  readonly retryAfterMs: number | undefined;
  /** The network works, but has no such server. */
  readonly isNobodyThere: boolean;
  /** Something is wrong with the server itself, for a while or for good. */
  readonly isServersFault: boolean;
  /** The model takes no pictures at all. */
  readonly isBlind: boolean;

  constructor(cause: Cause, message: string, { status, isPassing = false, retryAfterMs }: Particulars = {}) {
    super(message);
    this.hasTooManyBytes = status === 413;
    this.isPassing = cause === 'BROKE_OFF' || (isPassing && PASSING_CAUSES.includes(cause));
    this.retryAfterMs = retryAfterMs;
    this.isNobodyThere = /ENOTFOUND|ECONNREFUSED/.test(message);
    this.isServersFault = status === 500;
    this.isBlind = BLIND.test(message) && !ODD_PICTURE.test(message);
    const code = cause === 'BROKE_OFF' ? 'KESTUI_STREAM_BROKEN' : (`USER_LLM_PROVIDER_${cause}` as const);
    this.failure = { code, message, ...ADVICE[cause] };
    this.isKeyRefused = CAUSES_OF_THE_KEY.includes(cause);
  }
}

export function toModelError(error: unknown, keys: readonly string[]): ModelError {
  if (error instanceof ModelError) return error;
  // The library knows of some models that they cannot do what is asked, and sends nothing.
  if (UnsupportedFunctionalityError.isInstance(error)) return new ModelError('UNSUPPORTED_MODEL', error.message);
  const origin = error instanceof Error && error.cause !== undefined ? error.cause : error;
  if (origin instanceof AnswerTooLargeError) return new ModelError('ENDLESS_RESPONSE', origin.message);
  const status = isRecord(error) && typeof error.statusCode === 'number' ? error.statusCode : undefined;
  // The provider had accepted the request, so neither the address nor the network before it is at fault.
  if (status === 200)
    return new ModelError('BROKE_OFF', 'The connection to the provider broke before the reply was complete');
  const said = findReason(answerIn(error)) || errorMessage(error) || `HTTP ${status}`;
  const reason = APICallError.isInstance(error) && status === undefined ? rootMessage(error) : '';
  const message = said.includes(reason) ? said : `${said} (${reason})`;
  const { retryAfterMs, isMinuteLimit } = readRetryTime(error);
  const cause = CAUSES_BY_WORDS.find(([words]) => words.test(message))?.[1] ?? causeOf(error, status);
  return new ModelError(
    isMinuteLimit ? 'RATE_LIMITED' : cause,
    withoutSecrets(message, keys).slice(0, MAX_MESSAGE_LENGTH),
    { status, retryAfterMs, isPassing: isRecord(error) && error.isRetryable === true },
  );
}

/** Anthropic announces that there will be new kinds of events, which clients pass over. Its library calls them errors. */
export function isUnknownEvent(error: unknown): boolean {
  const event = TypeValidationError.isInstance(error) && error.value;
  return isRecord(event) && typeof event.type === 'string' && findReason(event) === undefined;
}

/** What the provider sent in place of a reply, or in the middle of one. The library reads it in one shape alone. */
function answerIn(error: unknown): unknown {
  if (APICallError.isInstance(error)) return error.responseBody;
  return TypeValidationError.isInstance(error) ? error.value : undefined;
}

/** Google has one message for all its limits, and tells in the details which it was and when to try again. */
function readRetryTime(error: unknown): { retryAfterMs?: number; isMinuteLimit?: boolean } {
  if (!APICallError.isInstance(error)) return {};
  const { responseHeaders: headers = {}, responseBody = '', statusCode } = error;
  const seconds = /"retryDelay":\s*"([\d.]+)s"/.exec(responseBody)?.[1];
  if (seconds) {
    const isMinuteLimit = statusCode === 429 && !/PerDay/.test(responseBody);
    return { retryAfterMs: Number(seconds) * 1_000, isMinuteLimit };
  }
  const retryAfterMs = Number(headers['retry-after-ms'] ?? Number(headers['retry-after']) * 1_000);
  return retryAfterMs > 0 ? { retryAfterMs } : {};
}

function causeOf(error: unknown, status: number | undefined): Cause {
  // Else one would look for the fault in the account.
  if (status === 403 && isPage(answerIn(error))) return 'NETWORK_ERROR';
  if (status !== undefined && status >= 400) {
    return CAUSES_BY_STATUS[status] ?? (status < 500 ? 'INVALID_REQUEST' : 'GATEWAY_ERROR');
  }
  return APICallError.isInstance(error) || error instanceof TypeError ? 'NETWORK_ERROR' : 'GATEWAY_ERROR';
}
