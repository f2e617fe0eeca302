import { basename, join } from 'node:path';
import { QUOTA_PER_CREDIT } from '../../../common/api/account.ts';
import { isJobBusy, type MediaJob, type MediaRequest } from '../../../common/records/media.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { readJsonFile } from '../../base/files/json-file.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

const FILE_NAME = 'jobs.json';
/** Services forget a task after a week. */
const KEPT_MS = 7 * 24 * 60 * 60_000;

/** The process that carries an order. */
export interface Courier {
  pid: number;
  /** Whoever has its process number later is another. */
  until: number;
}

/**
 * One picture or video, on its way from the service. "sent" is written before the request leaves, so an order that
 * stays so may have been paid for, and is never sent again.
 */
export type Order =
  | { stage: 'unsent' | 'stored' }
  /** Without a courier, no answer is to come. */
  | { stage: 'sent'; courier?: Courier }
  | { stage: 'accepted'; taskId: string }
  | { stage: 'ready'; url: string };

/** What an order has cost the account. */
export interface Charge {
  quota: number;
  source?: MediaJob['funding'];
}

export interface StoredJob extends MediaJob {
  /** `files` are copies among the assets. */
  options: Pick<MediaRequest, 'resolution' | 'duration' | 'generateAudio' | 'cameraFixed' | 'referenceMode'> & {
    files: string[];
  };
  orders: Order[];
  /** By the index of their order, as far as the service has told them. */
  charges?: Record<number, Charge>;
}

export type JobStore = Awaited<ReturnType<typeof openJobStore>>;

export function describeJob({ options, orders, charges = {}, ...job }: StoredJob): MediaJob {
  const { files, resolution, duration } = options;
  const isCompleted = job.status === 'completed';
  // Results that are all there, in a job that is not completed: the disk was full.
  const isAllStored = orders.every(({ stage }) => stage === 'stored');
  const isAnyLeft = isAllStored || orders.some((order) => order.stage === 'unsent' || mayArrive(order));
  const canResume = !isCompleted && isAnyLeft;
  // What fails later is refunded.
  const cost = isCompleted ? sumUp(Object.values(charges), job.count) : undefined;
  return structuredClone({ ...job, ...cost, files, resolution, duration, canResume });
}

function sumUp(charges: readonly Charge[], count: number): Pick<MediaJob, 'actualCredits' | 'funding'> | undefined {
  if (charges.length < count) return undefined;
  const [source, ...others] = new Set(charges.map((charge) => charge.source));
  const quota = charges.reduce((sum, charge) => sum + charge.quota, 0);
  return { actualCredits: quota / QUOTA_PER_CREDIT, funding: others.length > 0 ? undefined : source };
}

/** The order is paid for, and may still be fetched. */
export const mayArrive = (order: Order) =>
  order.stage === 'sent' ? order.courier !== undefined : order.stage === 'accepted' || order.stage === 'ready';

/** The result did not come before the application ended, or failed to, and the service may still keep it. */
export const isLeft = ({ status, orders, createdAt }: StoredJob) =>
  status !== 'completed' && orders.some(mayArrive) && (status !== 'failed' || Date.now() - createdAt < KEPT_MS);

/** Then the studio opens at the start, and fetches them. Its first call may come too late: links expire in a day. */
export async function hasLeftJobs(folder: string): Promise<boolean> {
  const jobs = await readJsonFile(join(folder, FILE_NAME));
  return Array.isArray(jobs) && jobs.some(isLeft);
}

/** Jobs are changed in place; `save` resolves when all that has changed so far is on disk. */
export async function openJobStore(folder: string) {
  const path = join(folder, FILE_NAME);
  const stored = (await readJsonFile(path)) ?? [];
  if (!Array.isArray(stored)) throw new Error(`${path} holds no list of jobs`);
  let jobs: StoredJob[] = stored;
  const inTurn = createSerialQueue();
  const save = () => inTurn(() => WriteFile(path, JSON.stringify(jobs)));

  // The folder may have moved since, with the person's home.
  for (const { id, results, options } of jobs) {
    for (const result of results) result.path = findHere(result.path, 'results', id);
    options.files = options.files.map((file) => findHere(file, 'assets'));
  }

  const leftOver = jobs.filter(isJobBusy);
  for (const job of leftOver) job.status = 'interrupted';
  if (leftOver.length > 0) await save();

  function findHere(former: string, ...folders: string[]): string {
    const place = join(...folders, basename(former));
    return former.endsWith(place) ? join(folder, place) : former;
  }

  return {
    save,
    /** Newest first. */
    list: (): readonly StoredJob[] => jobs,

    require(id: string): StoredJob {
      const job = jobs.find((each) => each.id === id);
      if (!job) throw new Error('Unknown media task');
      return job;
    },

    async add(job: StoredJob): Promise<void> {
      jobs = [job, ...jobs];
      await save().catch((error: unknown) => {
        jobs = jobs.filter((each) => each !== job);
        throw error;
      });
    },
  };
}
