/*
 * Keeps the media jobs of one conversation current by polling the host, and derives from them what
 * their cards need. An effect asks, stores the answer under the conversation's id, and sets the
 * timer for the next round only after that answer, so a slow host is not flooded. `refresh` starts
 * a round out of turn. A failed request becomes part of the state instead of being thrown.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isJobBusy, type MediaJob } from '../../../common/records/media.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { hasMediaStudio, useMediaProfiles } from './profiles.ts';

const BUSY_POLL_MS = 1_200;
const IDLE_POLL_MS = 5_000;
const NO_JOBS: MediaJob[] = [];

interface JobsState {
  conversationId?: string;
  jobs?: MediaJob[];
  failure?: string;
}

/** A conversation's jobs, newest first: nothing until they are known, and the last known ones after a failure. */
export function useMediaJobs(conversationId: string, accepts: (job: MediaJob) => boolean, isProcessing = false) {
  const [state, setState] = useState<JobsState>({});
  const pollNow = useRef<() => void>(undefined);

  // `accepts` is a dependency, so callers must pass a function that stays the same between
  // renders, as `isAgentImageJob` does; a new one each time would restart the polling.
  useEffect(() => {
    if (!conversationId || !hasMediaStudio()) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let latestPoll = 0;

    async function poll(): Promise<void> {
      clearTimeout(timer);
      // A refresh during a slow request raises `latestPoll`; the older answer is then dropped and
      // sets no second timer.
      const thisPoll = ++latestPoll;
      const answer = await loadJobs(conversationId, accepts);
      if (thisPoll !== latestPoll) return;
      setState((former) => {
        const known = former.conversationId === conversationId ? former.jobs : undefined;
        const next = { conversationId, jobs: answer.jobs ?? known, failure: answer.failure };
        // Keeping the former object when nothing has changed spares a render at each round.
        return JSON.stringify(next) === JSON.stringify(former) ? former : next;
      });
      timer = setTimeout(poll, isProcessing || answer.jobs?.some(isJobBusy) ? BUSY_POLL_MS : IDLE_POLL_MS);
    }

    pollNow.current = poll;
    void poll();
    return () => {
      pollNow.current = undefined;
      // No round has this number, so an answer that arrives after the cleanup changes nothing and
      // sets no timer.
      latestPoll = -1;
      clearTimeout(timer);
    };
  }, [conversationId, accepts, isProcessing]);

  // After a switch, the state still belongs to the former conversation until the first answer
  // comes.
  const { jobs, failure }: JobsState = state.conversationId === conversationId ? state : {};
  return { jobs, failure, refresh: () => pollNow.current?.() };
}

/** The pictures that an agent makes on the account. */
export function useMediaGenerationJobs(conversationId: string, isProcessing: boolean) {
  const { jobs, failure } = useMediaJobs(conversationId, isAgentImageJob, isProcessing);
  const { data: profiles } = useMediaProfiles();
  const modelNames = useMemo(() => new Map(profiles?.map(({ id, name }) => [id, name])), [profiles]);
  return { jobs: jobs?.length ? jobs : NO_JOBS, loadError: failure !== undefined, modelNames };
}

export function isAgentImageJob({ kind, managedBinding }: MediaJob): boolean {
  return kind === 'image' && managedBinding !== undefined;
}

/** A job without a result holds one place at least. */
export function missingResultCount({ count, results }: MediaJob): number {
  // With a `count` of 4 and one result, 3 are missing; with a `count` of 0 and no result, 1.
  return Math.max(count - results.length, results.length === 0 ? 1 : 0);
}

/** Whether a job's card shows several pictures, given those of its results that are not shown elsewhere. */
export function hasSeveralPictures({ job, results }: { job: MediaJob; results: readonly unknown[] }): boolean {
  return results.length + missingResultCount(job) > 1;
}

async function loadJobs(
  conversationId: string,
  accepts: (job: MediaJob) => boolean,
): Promise<Pick<JobsState, 'jobs' | 'failure'>> {
  try {
    return { jobs: unwrapBridgeResult(await ipcBridge.mediaStudio.jobs.invoke({ conversationId })).filter(accepts) };
  } catch (error) {
    return { failure: getErrorMessage(error) };
  }
}
