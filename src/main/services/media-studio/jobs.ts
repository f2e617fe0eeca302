import { basename, join } from 'node:path';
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

export interface StoredJob extends MediaJob {
  /** `files` are copies among the assets. */
  options: Pick<MediaRequest, 'resolution' | 'duration' | 'generateAudio' | 'cameraFixed' | 'referenceMode'> & {
    files: string[];
  };
  orders: Order[];
}

export type JobStore = Awaited<ReturnType<typeof openJobStore>>;

export function describeJob({ options, orders, ...job }: StoredJob): MediaJob {
  const { files, resolution, duration } = options;
  const isAllStored = orders.every(({ stage }) => stage === 'stored');
  // A job whose results are all there, and which the full disk did not take, has yet to be called completed.
  const canResume = isAllStored || orders.some((order) => order.stage === 'unsent' || mayArrive(order));
  return structuredClone({ ...job, files, resolution, duration, canResume });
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
