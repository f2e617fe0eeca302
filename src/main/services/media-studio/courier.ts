// A process of its own, which carries one order to its service and keeps the answer for the host. The answer is paid
// for and comes only once, so it must not be lost when the host ends in the meantime.
import { existsSync, statSync } from 'node:fs';
import { mkdir, rm, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { trustPeer } from '../../../common/bridge/endpoints.ts';
import { honourProxyVariables } from '../../../common/proxy.ts';
import { allowSlowAnswers } from '../../../common/slow-answers.ts';
import { errorMessage } from '../../../common/values.ts';
import { switchLanguage, translate } from '../../base/language/translator.ts';
import { WriteFile } from '../../base/storage/json-store.ts';
import { toRefusal } from '../model-gateway/upstream.ts';
import { type Errand, isRunning, LONGEST_ERRAND_MS, type Outcome, type PlaceErrand } from './courier-link.ts';
import { awaitTask, insist, isWebAddress, openResult, placeOrder, ServiceFailure } from './driver.ts';
import { readReference, storeResult } from './media-files.ts';

/** For the largest answer, and the picture in it. */
const ROOM_BYTES = 100 * 1024 * 1024;

const LOOK_INTERVAL_MS = 1_000;
const LONGEST_QUIT_MS = 60_000;

const host = process.ppid;

async function carry({ profile, isManaged, wish, files, language, answerPath }: PlaceErrand): Promise<Outcome> {
  await switchLanguage(language);
  let hasLeft = false;
  try {
    await requireRoom(dirname(answerPath));
    const references = await Promise.all(files.map(readReference));
    hasLeft = true;
    return await placeOrder(profile, wish, references);
  } catch (error) {
    if (!(error instanceof ServiceFailure)) return { failure: errorMessage(error), isUnsent: !hasLeft };
    const refusal = isManaged && error.status ? toRefusal(error.status, error.code) : undefined;
    return { failure: errorMessage(refusal ?? error), isUnsent: error.isRefusal, pauseMs: error.pauseMs };
  }
}

/** Puts the result in the place of its address or task, until a host that was started meanwhile has taken those. */
async function fetchResult({ profile, kind, answerPath }: Errand, wanted: Outcome): Promise<void> {
  if (!('taskId' in wanted || 'source' in wanted)) return;
  const taken = new AbortController();
  const { signal } = taken;
  const watch = setInterval(() => existsSync(answerPath) || taken.abort(), LOOK_INTERVAL_MS);
  try {
    const source = 'taskId' in wanted ? await awaitTask(profile, wanted.taskId, signal) : wanted.source;
    if (!isWebAddress(source)) return;
    const stem = answerPath.replace(/\.json$/, '');
    const fetchOnce = async () => storeResult(stem, kind, await openResult(profile, source, signal));
    const { path: file } = await insist(fetchOnce, signal);
    await (existsSync(answerPath) ? keep({ file, charge: wanted.charge }) : rm(file));
  } finally {
    clearInterval(watch);
  }
}

/** An answer that cannot be kept is paid for all the same. */
async function requireRoom(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  // Some network drives tell no size at all.
  const { blocks, bavail, bsize } = await statfs(folder);
  if (blocks > 0 && bavail * bsize < ROOM_BYTES) throw new Error(translate('common.backendStartup.diskFull.title'));
}

honourProxyVariables(process);
// A picture that takes long is paid for. This counts no time asleep, as a signal's timeout would on some systems.
allowSlowAnswers(LONGEST_ERRAND_MS);
// A host that ends before it has told the whole errand leaves text that cannot be read, and nothing is sent.
const errand = trustPeer<Errand>(await json(process.stdin));
const keep = (answer: Outcome) => WriteFile(errand.answerPath, JSON.stringify(answer));
const isLeftBehind = 'left' in errand;
const outcome = isLeftBehind ? errand.left : await carry(errand);
if (!isLeftBehind) await keep(outcome);

// The host may take the answer, and leave what it tells to another courier in the same place.
const readTime = () => statSync(errand.answerPath, { throwIfNoEntry: false })?.mtimeMs;
const ownTime = readTime();
const isWanted = () => ownTime !== undefined && readTime() === ownTime;
const isHostThere = () => process.ppid === host && isRunning(host);
// A host takes the answer at once and fetches the result by itself, but not any more while it quits.
for (let waitedMs = 0; waitedMs < LONGEST_QUIT_MS && !isLeftBehind && isWanted() && isHostThere(); ) {
  await sleep(LOOK_INTERVAL_MS);
  waitedMs += LOOK_INTERVAL_MS;
}
// An address may be good for an hour only, and the person be back tomorrow.
if (isWanted() && (isLeftBehind || !isHostThere())) {
  await fetchResult(errand, outcome).catch(() => {
    // The next host tries it, and says what is wrong.
  });
}
