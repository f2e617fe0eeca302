/*
 * Describes the backend calls for scheduled jobs and the events that report their changes. Calls
 * on one job build their address from job_id, and the calls for its skill add a suffix to that.
 * Edits are given in the nested form of CronJob and flattened before they are sent.
 */
import { httpDelete, httpGet, httpPost, httpPut } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type { CronJob, CronJobDraft } from '../records/cron.ts';
import { backendEvent } from './emitters.ts';

type OfJob<Fields = unknown> = { job_id: string } & Fields;

const at = ({ job_id }: OfJob) => path`/api/cron/jobs/${job_id}`;
/**
 * Saving, reading, probing and deleting share this address and differ by HTTP method. hasSkill and
 * readSkill issue the same GET and pick different fields from the answer.
 */
const atSkill = (params: OfJob) => `${at(params)}/skill`;

/**
 * hasSkill compares with true, so an absent answer or a missing has_skill counts as no skill,
 * whereas readSkill gives undefined when there is no content.
 */
export const cron = {
  listJobs: httpGet<CronJob[]>('/api/cron/jobs'),
  listJobsByConversation: httpGet<CronJob[], { conversation_id: string }>(
    ({ conversation_id }) => `/api/cron/jobs${uriQuery({ conversation_id })}`,
  ),
  getJob: httpGet<CronJob, OfJob>(at),
  addJob: httpPost<CronJob, CronJobDraft>('/api/cron/jobs'),
  updateJob: httpPut<CronJob, OfJob<{ updates: Partial<CronJob> }>>(at, ({ updates }) => flattenUpdates(updates)),
  removeJob: httpDelete<void, OfJob>(at),
  runNow: httpPost<{ conversation_id: string; is_waiting: boolean }, OfJob<{ id: string }>>(
    (params) => `${at(params)}/run`,
    ({ id }) => ({ id }),
  ),
  saveSkill: httpPost<void, OfJob<{ content: string }>>(atSkill, ({ content }) => ({ content })),
  hasSkill: withResponseMap(
    httpGet<{ has_skill?: boolean } | undefined, OfJob>(atSkill),
    (answer) => answer?.has_skill === true,
  ),
  readSkill: withResponseMap(httpGet<{ content?: string } | undefined, OfJob>(atSkill), (answer) => answer?.content),
  deleteSkill: httpDelete<void, OfJob>(atSkill),
  onJobCreated: backendEvent('cron.job-created'),
  onJobUpdated: backendEvent('cron.job-updated'),
  onJobRemoved: backendEvent('cron.job-removed'),
  onJobExecuted: backendEvent('cron.job-executed'),
};

/**
 * Only the fields listed here reach the backend, so a newly editable one must be added. Parts left
 * out become undefined and vanish from the JSON: { enabled: false } is sent as just that. A
 * target, when given, must include its payload.
 */
function flattenUpdates({ name, description, enabled, schedule, target, metadata, state }: Partial<CronJob>) {
  return {
    name,
    description,
    enabled,
    schedule,
    message: target?.payload.text,
    execution_mode: target?.execution_mode,
    agent_config: metadata?.agent_config,
    conversation_title: metadata?.conversation_title,
    max_retries: state?.max_retries,
    queue_enabled: state?.queue_enabled,
  };
}
