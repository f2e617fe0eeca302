// A process of its own, which carries one order to its service and keeps the answer for the host. The answer is paid
// for and comes only once, so it must not be lost when the host ends in the meantime.
import { existsSync } from 'node:fs';
import { mkdir, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import { json } from 'node:stream/consumers';
import { fileTypeFromBuffer } from 'file-type';
import { trustPeer } from '../../../common/bridge/endpoints.ts';
import { honourProxyVariables } from '../../../common/proxy.ts';
import { errorMessage } from '../../../common/values.ts';
import { readBody } from '../../base/http/server.ts';
import { switchLanguage, translate } from '../../base/language/translator.ts';
import { WriteFile } from '../../base/storage/json-store.ts';
import { toRefusal } from '../model-gateway/upstream.ts';
import { type Errand, isRunning, LONGEST_ERRAND_MS, type Outcome } from './courier-link.ts';
import { isWebAddress, openResult, placeOrder, ServiceFailure } from './driver.ts';
import { MAX_RESULT_BYTES, readReference } from './media-files.ts';

/** For the largest answer, and the picture in it. */
const ROOM_BYTES = 100 * 1024 * 1024;

const host = process.ppid;

type Dispatch = (request: object, handler: unknown) => boolean;

async function carry({ profile, isManaged, wish, files, language, answerPath }: Errand): Promise<Outcome> {
  await switchLanguage(language);
  let hasLeft = false;
  try {
    await requireRoom(dirname(answerPath));
    const references = await Promise.all(files.map(readReference));
    hasLeft = true;
    return await placeOrder(profile, wish, references, AbortSignal.timeout(LONGEST_ERRAND_MS));
  } catch (error) {
    if (!(error instanceof ServiceFailure)) return { failure: errorMessage(error), isUnsent: !hasLeft };
    const refusal = isManaged && error.status ? toRefusal(error.status, error.code) : undefined;
    return { failure: errorMessage(refusal ?? error), isUnsent: error.isRefusal };
  }
}

/** Nothing when it can't be had, or is none. */
async function fetchPicture(profile: Errand['profile'], address: string): Promise<string | undefined> {
  const { chunks } = await openResult(profile, address, AbortSignal.timeout(LONGEST_ERRAND_MS));
  const bytes = await readBody(Readable.from(chunks), MAX_RESULT_BYTES.image);
  const type = bytes && (await fileTypeFromBuffer(bytes));
  return type?.mime.startsWith('image/') ? bytes?.toString('base64') : undefined;
}

/** An answer that cannot be kept is paid for all the same. */
async function requireRoom(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  // Some network drives tell no size at all.
  const { blocks, bavail, bsize } = await statfs(folder);
  if (blocks > 0 && bavail * bsize < ROOM_BYTES) throw new Error(translate('common.backendStartup.diskFull.title'));
}

/** By itself `fetch` gives up after five minutes without an answer, but a picture that takes longer is paid for. */
function allowSlowAnswers(): void {
  // Node.js makes the dispatcher when one of these is first used.
  void new Headers();
  const place = Symbol.for('undici.globalDispatcher.1');
  const dispatcher: unknown = Reflect.get(globalThis, place);
  const patience = { headersTimeout: LONGEST_ERRAND_MS, bodyTimeout: LONGEST_ERRAND_MS };
  if (!isDispatcher(dispatcher)) return;
  const dispatch: Dispatch = (request, handler) => dispatcher.dispatch({ ...request, ...patience }, handler);
  Reflect.set(globalThis, place, { dispatch });
}

const isDispatcher = (value: unknown): value is { dispatch: Dispatch } => typeof Object(value).dispatch === 'function';

honourProxyVariables(process);
allowSlowAnswers();
// A host that ends before it has told the whole errand leaves text that cannot be read, and nothing is sent.
const errand = trustPeer<Errand>(await json(process.stdin));
const outcome = await carry(errand);
const keep = (answer: Outcome) => WriteFile(errand.answerPath, JSON.stringify(answer));
await keep(outcome);

// An address may be good for an hour only, and the person be back tomorrow. A host that is there fetches it by itself.
const hasHostEnded = process.ppid !== host || !isRunning(host);
if (hasHostEnded && 'source' in outcome && isWebAddress(outcome.source)) {
  const source = await fetchPicture(errand.profile, outcome.source).catch(() => undefined);
  // A host that was started meanwhile has taken the address.
  if (source && existsSync(errand.answerPath)) await keep({ source });
}
