import { setTimeout as sleep } from 'node:timers/promises';
import { hasErrorCode, isRecord, parseJson, rootMessage } from '../../../common/values.ts';
import { readBody } from '../../base/http/server.ts';
import { translate } from '../../base/language/translator.ts';
import type { Charge } from './jobs.ts';
import type { Reference, ResultContent } from './media-files.ts';
import type { KeyedProfile } from './profiles.ts';
import { fillTemplate, type Wish } from './template.ts';

type Service = Pick<KeyedProfile, 'baseUrl' | 'apiKey'>;

const MAX_ANSWER_BYTES = 64 * 1024 * 1024;
const QUESTION_TIMEOUT_MS = 30_000;
const FIRST_POLL_MS = 500;
const LONGEST_POLL_MS = 5_000;
/** Half an hour at least: a line that is gone for minutes is no end of a video that is paid for. */
const MAX_FAILED_POLLS = 360;
const LONGEST_WAIT_MS = 2 * 60 * 60_000;
const FIRST_PAUSE_MS = 500;
/** The pause doubles each time: a result is given up after some two minutes. */
const MAX_DOWNLOADS = 9;
const MAX_DETAIL_LENGTH = 400;
const TASK_ID_FIELD = 'task_id|id|data.task_id|data.id|output.task_id';
const MESSAGE_FIELD = 'error.message|error|message|fail_reason|data.fail_reason';
const SUCCEEDED = /^(succe|complete|done|finished)/i;
/** An empty account, too, is told as 429, and no pause ends that. */
const OUT_OF_CREDIT = /quota|billing|balance|credit/i;
const USUAL_PAUSE_MS = 15_000;
const FAILED = /^(fail|error|cancel|expired|rejected)/i;
const NEVER_CONNECTED = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'UND_ERR_CONNECT_TIMEOUT'];

export class ServiceFailure extends Error {
  /** The service has surely not acted on the request. */
  isRefusal = false;
  /** Asking again may help. */
  isPassing = false;
  status?: number;
  code?: string | undefined;
  /** More was asked for than the service takes in a minute. It takes the same again after this pause. */
  pauseMs?: number | undefined;
}

/** Answers the service's task, or the result's address or Base64 text. */
export async function placeOrder(
  profile: KeyedProfile,
  wish: Wish,
  references: Reference[],
  signal?: AbortSignal,
): Promise<{ charge?: Charge | undefined } & ({ taskId: string } | { source: string })> {
  const isEdit = references.length > 0;
  const fields = fillTemplate(profile, wish, references);
  const body = isEdit && profile.protocol === 'openai' ? toForm(fields, references) : JSON.stringify(fields);
  const answer = await ask(profile, (isEdit && profile.editPath) || profile.createPath, signal, body);
  const taskId = profile.queryPath && readField(answer, TASK_ID_FIELD);
  const charge = readCharge(answer);
  return taskId ? { taskId, charge } : { source: requireResult(profile, answer), charge };
}

/** The task's result; nothing while it is at work. */
async function askTask(profile: KeyedProfile, taskId: string, signal: AbortSignal): Promise<string | undefined> {
  const path = profile.queryPath.replaceAll(':task_id', encodeURIComponent(taskId));
  const answer = await ask(profile, path, AbortSignal.any([signal, AbortSignal.timeout(QUESTION_TIMEOUT_MS)]));
  const status = readField(answer, profile.statusField);
  if (status === undefined) return readField(answer, profile.resultField);
  if (FAILED.test(status)) {
    throw new Error(withDetail(translate('settings.media.failures.taskEnded', { status }), answer, profile));
  }
  return SUCCEEDED.test(status) ? requireResult(profile, answer) : undefined;
}

/** The result, once the task has it. */
export async function awaitTask(profile: KeyedProfile, taskId: string, signal: AbortSignal): Promise<string> {
  // Counted, because the clock goes on while the machine sleeps, and the result may be there when it wakes.
  let waitedMs = 0;
  let failures = 0;
  for (let delayMs = FIRST_POLL_MS; waitedMs < LONGEST_WAIT_MS; delayMs = Math.min(delayMs * 1.5, LONGEST_POLL_MS)) {
    await sleep(delayMs, undefined, { signal });
    waitedMs += delayMs;
    try {
      const source = await askTask(profile, taskId, signal);
      if (source) return source;
      failures = 0;
    } catch (error) {
      failures += 1;
      if (!isPassing(error) || failures >= MAX_FAILED_POLLS) throw error;
    }
  }
  throw new Error(translate('settings.media.failures.stillWorking'));
}

export function isWebAddress(source: string): boolean {
  return /^https?:\/\//i.test(source);
}

export async function openResult(service: Service, source: string, signal: AbortSignal): Promise<ResultContent> {
  if (!isWebAddress(source)) {
    const bytes = Buffer.from(source.replace(/^data:[^,]*,/, ''), 'base64');
    return { chunks: [bytes], length: bytes.length };
  }
  // Results mostly lie with another host, which must not get the key.
  const isOwn = new URL(source).origin === new URL(service.baseUrl).origin;
  const response = await fetch(source, { signal, headers: isOwn ? authorize(service) : {} }).catch(explainNoAnswer);
  const { ok, status, body } = response;
  if (!ok || !body) {
    throw Object.assign(new ServiceFailure(`Download failed (${status})`), { isPassing: mayPass(status) });
  }
  return { chunks: explainCut(body), length: Number(response.headers.get('content-length')) };
}

/** Fetches again after a failure that may pass: an agent whose job fails would order, and pay, again. */
export async function insist<Result>(fetchOnce: () => Promise<Result>, signal: AbortSignal): Promise<Result> {
  for (let count = 1; ; count += 1) {
    try {
      return await fetchOnce();
    } catch (error) {
      if (!isPassing(error) || count === MAX_DOWNLOADS) throw error;
      await sleep(FIRST_PAUSE_MS * 2 ** (count - 1), undefined, { signal });
    }
  }
}

async function* explainCut(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  try {
    yield* chunks;
  } catch (error) {
    explainNoAnswer(error);
  }
}

export async function listModels(service: Service): Promise<string[]> {
  const answer = await ask(service, '/models', AbortSignal.timeout(QUESTION_TIMEOUT_MS));
  const entries: unknown[] = isRecord(answer) && Array.isArray(answer.data) ? answer.data : [];
  return [...new Set(entries.flatMap((entry) => readField(entry, 'id') ?? []))].sort();
}

async function ask(service: Service, path: string, signal?: AbortSignal, body?: string | FormData): Promise<unknown> {
  const address = `${service.baseUrl.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
  const headers = { ...authorize(service), ...(typeof body === 'string' && { 'content-type': 'application/json' }) };
  const response = await fetch(address, { method: body ? 'POST' : 'GET', headers, body, signal }).catch(
    explainNoAnswer,
  );
  const bytes = await readBody(response.body, MAX_ANSWER_BYTES).catch(explainNoAnswer);
  if (!bytes) throw new Error(translate('settings.media.failures.answerTooLarge'));
  const answer = parseJson(bytes.toString());
  const { ok, status } = response;
  if (ok && answer === undefined) throw new Error(translate('settings.media.failures.notJson'));
  if (ok) return answer;
  // Behind a gateway that fails or gives up, the service may still be at work.
  const code = readField(answer, 'error.code');
  const verdict = {
    status,
    code,
    isRefusal: status < 500 || status === 503,
    isPassing: mayPass(status),
    pauseMs: status === 429 && !OUT_OF_CREDIT.test(code ?? '') ? readPause(response) : undefined,
  };
  throw Object.assign(
    new ServiceFailure(withDetail(translate('settings.media.failures.answered', { status }), answer, service)),
    verdict,
  );
}

function readPause({ headers }: Response): number {
  const seconds = Number(headers.get('retry-after'));
  return seconds > 0 ? seconds * 1000 : USUAL_PAUSE_MS;
}

const isPassing = (error: unknown) => error instanceof ServiceFailure && error.isPassing;
const mayPass = (status: number) => status >= 500 || status === 429;

function explainNoAnswer(error: unknown): never {
  const cause = (isRecord(error) && error.cause) || error;
  const reason = rootMessage(error);
  const failure = new ServiceFailure(translate('settings.media.failures.noAnswer', { reason }), { cause: error });
  throw Object.assign(failure, { isRefusal: hasErrorCode(cause, ...NEVER_CONNECTED), isPassing: true });
}

function authorize({ apiKey }: Service): Record<string, string> {
  return { authorization: `Bearer ${apiKey}` };
}

function toForm(fields: Record<string, unknown>, references: Reference[]): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    form.append(name, typeof value === 'string' ? value : JSON.stringify(value));
  }
  for (const [index, { bytes, mime, extension }] of references.entries()) {
    const file = new File([bytes], `image${index + 1}.${extension}`, { type: mime });
    form.append(references.length > 1 ? 'image[]' : 'image', file);
  }
  return form;
}

/** Only the account's service tells it. */
function readCharge(answer: unknown): Charge | undefined {
  const quota = Number(readField(answer, 'orvel_charge.quota'));
  const source = readField(answer, 'orvel_charge.source');
  return quota >= 0 ? { quota, source: source === 'plan' || source === 'wallet' ? source : undefined } : undefined;
}

function requireResult(profile: KeyedProfile, answer: unknown): string {
  const source = readField(answer, profile.resultField);
  if (source) return source;
  const field = profile.resultField;
  throw new Error(withDetail(translate('settings.media.failures.noResult', { field }), answer, profile));
}

/** Services quote the key that they refuse. */
function withDetail(sentence: string, answer: unknown, { apiKey }: Service): string {
  const message = readField(answer, MESSAGE_FIELD);
  if (!message) return sentence;
  return `${sentence}: ${(apiKey ? message.replaceAll(apiKey, '***') : message).slice(0, MAX_DETAIL_LENGTH)}`;
}

function readField(answer: unknown, field: string): string | undefined {
  return field
    .split('|')
    .map((path) => (path.match(/[^.[\]\s]+/g) ?? []).reduce((node, name) => Reflect.get(Object(node), name), answer))
    .filter((value) => typeof value === 'string' || typeof value === 'number')
    .map(String)
    .find(Boolean);
}
