import type { TFunction } from 'i18next';
import type { PermissionRequest } from '../../../../common/permission-request.ts';
import type { RequestScope } from '../../../../common/records/confirmation.ts';
import type { CronSchedule } from '../../../../common/records/cron.ts';
import { isRecord } from '../../../../common/values.ts';
import { asText } from '../../../base/values/fields.ts';
import { formatValue } from '../parts/format.ts';

export type CronTimes = Extract<CronSchedule, { kind: 'cron' }>;

/** Something that will be sent, or that a task or an order will hold. */
export interface Fact {
  label: string;
  text: string;
  /** Where a tool of ours calls it so. */
  name?: string;
  schedule?: CronTimes;
}

/** What our own tools call their input. */
const LABELS = new Map(
  Object.entries({
    task: 'cron.notification.scheduledTask',
    name: 'cron.page.form.name',
    schedule: 'cron.detail.repeats',
    prompt: 'cron.page.form.prompt',
    execution_mode: 'cron.page.form.executionMode',
    enabled: 'common.status',
    description: 'cron.detail.description',
    message: 'cron.message',
    conversation_id: 'messages.ownToolFields.conversation',
    path: 'common.file',
    profileId: 'conversation.mediaQuote.model',
    model: 'conversation.mediaQuote.model',
    count: 'conversation.mediaQuote.count',
    resolution: 'conversation.mediaQuote.size',
    ratio: 'conversation.mediaQuote.ratio',
    duration: 'conversation.mediaQuote.duration',
    files: 'conversation.mediaQuote.references',
  }),
);
/** Told by the title, or by the note below it. */
const TOLD = ['kind', 'waits', 'takesFiles'];

/** All that a tool gets but what the card tells already: its title, and what the agent says about it. */
export function listFacts(
  { own_tool: tool, settings = {} }: RequestScope,
  { title, reason }: Pick<PermissionRequest, 'title' | 'reason'>,
  t: TFunction,
): Fact[] {
  const entries = Object.entries(settings);
  // As in "Read src/cart.ts".
  if (entries.every(([, value]) => typeof value === 'string' && value.length > 2 && title.includes(value))) return [];
  return entries.flatMap(([name, value]) => {
    const label = tool && LABELS.get(name);
    const text = label ? wordValue(name, value, t) : formatValue(value);
    if (!text || [title, reason].includes(text) || (tool && TOLD.includes(name))) return [];
    return label ? { label: t(label), text, name, schedule: readSchedule(value) } : { label: name, text };
  });
}

function readSchedule(value: unknown): CronTimes | undefined {
  if (!isRecord(value) || typeof value.expr !== 'string') return undefined;
  return { kind: 'cron', expr: value.expr, tz: asText(value.tz), description: value.expr };
}

function wordValue(name: string, value: unknown, t: TFunction): string | undefined {
  if (name === 'execution_mode') return t(`cron.page.form.${value === 'existing' ? 'existing' : 'new'}Conversation`);
  if (name === 'enabled') return t(value ? 'cron.status.active' : 'cron.status.paused');
  if (name === 'duration') return `${value} ${t('conversation.mediaQuote.seconds')}`;
  if (name === 'schedule') return readSchedule(value)?.expr;
  return Array.isArray(value) ? value.join('\n') : formatValue(value);
}
