/*
 * Words a failed team start as a title, detail lines and a hint. The members who reported a
 * failure come first, then the error of the request itself, and at last the leader. One failed
 * member is named in the title, several are named line by line.
 */
import type { TFunction } from 'i18next';
import { TEAM_ERROR_CODES, type TeamSlot } from '../../../../common/records/team.ts';
import { hasErrorCode } from '../../../../common/values.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { isLeader } from '../model/members.ts';
import type { RuntimeReports } from './use-warmup.ts';

type Member = Pick<TeamSlot, 'slot_id' | 'role' | 'assistant_name'>;

export function cleanWarmupError(text: string): string {
  // The greedy `\S+:` takes ids that hold colons: "failed to warm up rebuilt agent a:1: Bad
  // request: No key" loses `a:1:` too, then "Bad request: ", and "No key" is left.
  const cleaned = text
    .replace(/failed to warm up rebuilt agent \S+:\s*/gi, '')
    .replace(/\b(invalid request|bad request|internal error):\s*/gi, '');
  // A text made of prefixes alone is kept, so that something can be shown.
  return cleaned.trim() || text.trim();
}

/** When no member has reported a failure, it is laid at the leader's door, unless the question was never answered. */
export function describeWarmupFailure(
  members: readonly Member[],
  reports: RuntimeReports,
  t: TFunction,
  error?: unknown,
) {
  const reported = members.filter(({ slot_id }) => reports[slot_id]?.status === 'failed');
  // An error with another code points at no member, so its own message is shown, without a hint.
  if (reported.length === 0 && error && !hasErrorCode(error, TEAM_ERROR_CODES.failed)) {
    const details = [{ id: 'error', text: getErrorMessage(error) }];
    return { title: t('team.warmup.genericFailedTitle'), details, hint: undefined };
  }
  const failed = reported.length > 0 ? reported : members.filter(isLeader);
  const errorOf = ({ slot_id }: Member) => cleanWarmupError(reports[slot_id]?.error ?? '');
  // One teammate among the failed is enough for the member hint.
  const hint = t(failed.every(isLeader) ? 'team.warmup.leaderFailedHint' : 'team.warmup.memberFailedHint');
  const [first, second] = failed;
  // Reached when nobody reported a failure and the list holds no leader.
  if (!first) return { title: t('team.warmup.genericFailedTitle'), details: [], hint };
  if (!second) {
    const key = isLeader(first) ? 'team.warmup.leaderFailedTitle' : 'team.warmup.memberFailedTitle';
    const text = errorOf(first);
    return { title: t(key, { name: first.assistant_name }), details: text ? [{ id: first.slot_id, text }] : [], hint };
  }
  const details = failed.map((member) => {
    const name = member.assistant_name + (isLeader(member) ? t('team.warmup.leaderSuffix') : '');
    return { id: member.slot_id, text: `${name}: ${errorOf(member) || t('team.warmup.unknownError')}` };
  });
  return { title: t('team.warmup.multiFailedTitle', { count: failed.length }), details, hint };
}
