/*
 * Groups all scheduled tasks by conversation and derives one status for each conversation. A job
 * list feeds the groups, and each change to it publishes a new map to subscribers. Unread marks
 * live beside the groups in a set that is mirrored to local storage, so they outlast the page. An
 * update with a new run time marks the conversation unread unless it is the active one, and also
 * has the run's conversation renamed and the chat history refreshed.
 */
import { useEffect, useMemo } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CronJob } from '../../../common/records/cron.ts';
import { readStoredTexts, setStoredText } from '../../base/platform/local-storage.ts';
import { createStore } from '../../base/react/store.ts';
import { eventBus } from '../events/event-bus.ts';
import { createJobList } from './job-lists.ts';
import { isCronJobFailing } from './jobs.ts';
import { renameCronRunConversation } from './run-conversations.ts';

const UNREAD_KEY = 'kestui_cron_unread';

export type CronConversationStatus = 'none' | 'unread' | 'error' | 'paused' | 'active';
export type CronJobsMap = ReturnType<typeof createCronJobsMap>;

export function useCronJobsMap(): CronJobsMap {
  // Each component that calls this hook gets its own map, with its own list and its own copy of
  // the unread marks.
  const map = useMemo(createCronJobsMap, []);
  useEffect(map.follow, [map]);
  return map;
}

/** All tasks by conversation, and which conversations had a run while the person was elsewhere. */
function createCronJobsMap() {
  const { cron } = ipcBridge;
  const list = createJobList(
    'useCronJobsMap',
    () => cron.listJobs.invoke(),
    () => true,
  );
  const groups = createStore(new Map<string | undefined, CronJob[]>());
  const unread = new Set(readStoredTexts(UNREAD_KEY));
  let activeId: string | undefined;

  function publish(): void {
    // Tasks without a conversation are grouped under undefined, a key that `getJobStatus` is not
    // asked for.
    groups.set(Map.groupBy(list.store.get().jobs, (job) => job.metadata.conversation_id));
  }

  function setUnread(id: string, isUnread: boolean): void {
    if (isUnread) unread.add(id);
    else unread.delete(id);
    setStoredText(UNREAD_KEY, id, isUnread);
  }

  function noteRun(job: CronJob): void {
    const known = list.store.get().jobs.find(({ id }) => id === job.id);
    // Updates that bring no new run, such as a pause or a rename, stop here. With a known run time
    // of 1000, an event with 1000 is ignored and one with 2000 counts as a run.
    if (!job.state.last_run_at_ms || job.state.last_run_at_ms === known?.state.last_run_at_ms) return;
    void renameCronRunConversation(job);
    const id = job.metadata.conversation_id;
    if (id && id !== activeId) setUnread(id, true);
    // The unread set is no store, so subscribers learn of a new mark only through a fresh map.
    publish();
    eventBus.emit('chat.history.refresh');
  }

  function follow(): () => void {
    const removers = [
      // Before the list hears of it: a new run shows only against the former record.
      cron.onJobUpdated.on(noteRun),
      cron.onJobCreated.on(() => eventBus.emit('chat.history.refresh')),
      list.store.subscribe(publish),
      list.follow(),
    ];
    publish();
    return () => {
      for (const remove of removers) remove();
    };
  }

  function getJobStatus(id: string): CronConversationStatus {
    // The order decides: unread hides an error, and an error hides paused. With one paused and one
    // enabled task, neither failing, the result is "active".
    const jobs = groups.get().get(id);
    if (!jobs) return 'none';
    if (unread.has(id)) return 'unread';
    if (jobs.some(isCronJobFailing)) return 'error';
    return jobs.some(({ enabled }) => enabled) ? 'active' : 'paused';
  }

  function setActiveConversation(id: string | undefined): void {
    activeId = id;
  }

  function markAsRead(id: string): void {
    // Also makes the conversation the active one, so later runs in it leave no mark.
    // `setActiveConversation` alone keeps an existing mark.
    activeId = id;
    if (!unread.has(id)) return;
    setUnread(id, false);
    publish();
  }

  return { follow, subscribe: groups.subscribe, getJobStatus, setActiveConversation, markAsRead };
}
