/*
 * Keeps lists of scheduled tasks in step with the backend, for all tasks, one conversation or a
 * single task. A list is a store filled by a full read and then patched by created, updated and
 * removed events. Nothing is read until `follow` runs, which the hooks do in an effect, and its
 * return value ends the subscriptions. The hooks build a new list when their id changes, so tasks
 * of the former id don't linger.
 */
import { useEffect, useMemo } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { CronJob } from '../../../common/records/cron.ts';
import { createStore, useStore } from '../../base/react/store.ts';
import { repairCronJobTimeZones } from './time-zone.ts';

const { cron, realtime } = ipcBridge;

interface JobList {
  jobs: CronJob[];
  /** Until the first answer. */
  loading: boolean;
  error?: unknown;
}

/** Some of the tasks, kept up to date from `follow` until what it returns is called. */
export function createJobList(tag: string, read: () => Promise<CronJob[]>, belongs: (job: CronJob) => boolean) {
  const store = createStore<JobList>({ jobs: [], loading: true });
  // Numbers the reads so that only the newest may write: if read 2 starts while read 1 is pending,
  // a late answer to read 1 finds 1 !== 2 and is dropped.
  let latestRead = 0;

  async function refetch(): Promise<void> {
    const own = ++latestRead;
    try {
      // Tasks without a time zone are repaired before they are shown, so the list waits for those
      // updates too.
      const jobs = await repairCronJobTimeZones((await read()) ?? []);
      if (own === latestRead) store.set({ jobs, loading: false });
    } catch (error) {
      console.error(`[${tag}] Failed to fetch jobs:`, error);
      // A failed read keeps the tasks already shown and adds the error; the next successful read
      // replaces the whole state and so clears it.
      if (own === latestRead) store.update(({ jobs }) => ({ jobs, loading: false, error }));
    }
  }

  function change(make: (jobs: CronJob[]) => CronJob[]): void {
    store.update((list) => ({ ...list, jobs: make(list.jobs) }));
  }
  const has = (id: string) => store.get().jobs.some((job) => job.id === id);

  function replace(job: CronJob): void {
    // An update for a task that isn't listed is ignored, so tasks of other conversations don't
    // slip in through the update event.
    if (has(job.id)) change((jobs) => jobs.map((other) => (other.id === job.id ? job : other)));
  }

  function follow(): () => void {
    // `has` keeps a task from being listed twice when its created event comes after a read that
    // already held it. A reconnect reads everything again, as events may have been missed
    // meanwhile.
    const removers = [
      cron.onJobCreated.on((job) => belongs(job) && !has(job.id) && change((jobs) => [...jobs, job])),
      cron.onJobUpdated.on(replace),
      cron.onJobRemoved.on(({ job_id }) => has(job_id) && change((jobs) => jobs.filter(({ id }) => id !== job_id))),
      realtime.reconnected.on(refetch),
    ];
    void refetch();
    return () => {
      for (const remove of removers) remove();
    };
  }

  return { store, follow, refetch, replace };
}

export function useAllCronJobs() {
  const list = useMemo(
    () =>
      createJobList(
        'useAllCronJobs',
        () => cron.listJobs.invoke(),
        () => true,
      ),
    [],
  );
  return useJobList(list);
}

export function useCronJobs(conversation_id: string) {
  const list = useMemo(() => {
    const read = () => cron.listJobsByConversation.invoke({ conversation_id });
    return createJobList('useCronJobs', read, (job) => job.metadata.conversation_id === conversation_id);
  }, [conversation_id]);
  return useJobList(list);
}

/** One task; nothing without an id, and when it is gone. */
export function useCronJob(job_id: string | undefined) {
  const list = useMemo(
    () =>
      createJobList(
        'useCronJob',
        () => readOne(job_id),
        ({ id }) => id === job_id,
      ),
    [job_id],
  );
  const { jobs, ...rest } = useJobList(list);
  return { job: jobs.at(0), ...rest };
}

function useJobList({ store, follow, refetch, replace }: ReturnType<typeof createJobList>) {
  useEffect(follow, [follow]);

  async function setEnabled(job_id: string, enabled: boolean): Promise<void> {
    // Puts the returned record in the list at once, without waiting for an updated event. A
    // failure rejects to the caller and leaves the list as it was.
    replace(await cron.updateJob.invoke({ job_id, updates: { enabled } }));
  }
  return {
    ...useStore(store),
    refetch,
    pauseJob: (id: string) => setEnabled(id, false),
    resumeJob: (id: string) => setEnabled(id, true),
  };
}

async function readOne(job_id: string | undefined): Promise<CronJob[]> {
  try {
    return job_id ? [await cron.getJob.invoke({ job_id })] : [];
  } catch (error) {
    // A missing task is an empty list, not an error. Other failures go on to `refetch`, which logs
    // and stores them.
    if (isBackendHttpError(error) && error.status === 404) return [];
    throw error;
  }
}
