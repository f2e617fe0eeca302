import type { TFunction } from 'i18next';
import { showDirectionSigns } from './direction-signs.ts';
import type {
  ChangeNote,
  ConfirmationAnswer,
  OwnTool,
  PermissionContent,
  RequestScope,
} from './records/confirmation.ts';
import { getLocalTimeZone } from './time-zone.ts';
import { isRecord, withoutAbsent } from './values.ts';

/** Requests with such an id are answered one by one: they offer no lasting choice. */
export const ONE_TIME_PREFIX = 'codex:';
const STOCK_OPTION_NAME = /^(allow|reject)( once)?$|^always (allow|reject)$/i;
const QUOTE_LABEL_KEYS = new Map([
  ['allow', 'common.confirm'],
  ['reject', 'common.cancel'],
]);
export const OPERATIONS = new Map<string | undefined, OperationKind>([
  ['exec', 'execute'],
  ['execute', 'execute'],
  ['edit', 'edit'],
  ['info', 'read'],
  ['read', 'read'],
  ['fetch', 'fetch'],
]);

export type OperationKind = 'execute' | 'edit' | 'read' | 'fetch' | 'tool';

/** What both kinds of request are reduced to. */
export interface PermissionRequest {
  title: string;
  /** What the agent says about it, in Markdown. */
  reason?: string;
  /** Our own words. */
  description?: string;
  operationKind: OperationKind;
  /** Says where a command runs, unless that is the conversation's own folder. */
  directory?: string;
  options: { value: string; label: string }[];
}

/** The locale key of an agent's option that is named as most agents name it; nothing for a name of its own. */
export function stockOptionKey(name: string, kind: string): string | undefined {
  return STOCK_OPTION_NAME.test(name) ? `messages.permissionAction.${kind}` : undefined;
}

export function isMediaQuote({ raw_input }: PermissionContent): boolean {
  return raw_input?.kind === 'orvel_media_quote';
}

/** What a tool of ours is about to do, and what follows from it, in the user's language. */
export function describeOwnTool(tool: OwnTool, input: Record<string, unknown> = {}, t: TFunction) {
  const title = tool === 'generate_media' && input.kind === 'video' ? 'generate_video' : tool;
  const note = {
    generate_media: 'costsMoney',
    create_task: input.waits ? 'waitsForApproval' : 'runsUnattended',
    update_task: input.waits ? 'waitsForApproval' : 'runsUnattended',
    delete_task: 'deletesConversations',
  }[String(tool)];
  const notes = [note && t(`messages.ownToolNotes.${note}`), input.takesFiles && t('settings.archived.filesGoToo')];
  return { title: t(`messages.ownTools.${title}`), description: notes.filter(Boolean).join(' ') || undefined };
}

export function describeToolPermission(content: PermissionContent, t: TFunction): PermissionRequest {
  const { call_id, own_tool, settings, description } = content;
  const operationKind = OPERATIONS.get(content.action) ?? 'tool';
  const offered = Array.isArray(content.options) ? content.options : [];
  if (isMediaQuote(content)) {
    const options = offered.flatMap(({ value }) => {
      const key = QUOTE_LABEL_KEYS.get(value);
      return key ? { value, label: t(key) } : [];
    });
    return { title: t('conversation.mediaQuote.title'), operationKind, options };
  }
  const title = content.title || description || t('messages.permissionRequest');
  return {
    title,
    reason: description === title ? undefined : description,
    operationKind,
    directory: wordDirectory(content.directory, t),
    options: offered
      .filter(({ value }) => !(call_id.startsWith(ONE_TIME_PREFIX) && value.includes('always')))
      // The user knows nothing of the servers of our own tools.
      .filter(({ value }) => !(own_tool && value === 'proceed_always_server'))
      .map(({ value, label, params }, index) => {
        const known = own_tool && value === 'proceed_always_tool' ? wordAlways(own_tool) : label;
        return { value, label: known ? translateLabel(known, params, t) : numberedLabel(index, t) };
      }),
    ...(own_tool && { ...describeOwnTool(own_tool, settings, t), reason: undefined }),
  };
}

/** Many agents make the command its own title, where a script would be a wall of bold type. */
export function wordTitle(title: string, command: string | undefined, t: TFunction): string {
  return command && title.includes(command.trim()) ? t('messages.permissionSummary.commandTitle') : title;
}

export function wordDirectory(path: string | undefined, t: TFunction): string | undefined {
  return path && t('messages.permissionSummary.directory', { path: showDirectionSigns(path) });
}

interface ScopeWords {
  /** Where a command runs. */
  directory: string | undefined;
  notes: Record<ChangeNote, string>;
  /** Shortens the path of a file. */
  nameFile?(path: string): string;
}

/** All that a "yes" covers, as plain text: what the tool will get, how and where a command runs, each file with its lines. */
export function tellScope(
  { description = '', command = '', settings = {}, file_changes = [] }: RequestScope,
  words: ScopeWords,
): string {
  const untold = Object.entries(settings).filter(([, value]) => value !== description);
  const details = command
    ? untold.map(([name, value]) => `${name}: ${JSON.stringify(value)}`)
    : [untold.length > 0 && JSON.stringify(Object.fromEntries(untold), null, 2)];
  const changes = file_changes.flatMap(({ old_name, file_name, file_diff, notes = [] }) => {
    const names = [old_name, file_name].flatMap((path) => (path ? (words.nameFile?.(path) ?? path) : []));
    // The lines before the first "@@" repeat the name.
    const lines = file_diff.includes('\n@@') ? file_diff.slice(file_diff.indexOf('\n@@') + 1).trimEnd() : '';
    return [names.join(' → '), ...notes.map((note) => words.notes[note]), lines];
  });
  const reason = command.includes(description) ? '' : description;
  return [reason, command, ...details, words.directory, ...changes].filter(Boolean).join('\n');
}

export function toToolPermissionAnswer(content: PermissionContent, value: string) {
  // A task's time was read in this zone.
  const isTask = isRecord(content.settings?.schedule);
  const time_zone = isTask ? getLocalTimeZone() : undefined;
  const data: ConfirmationAnswer = isMediaQuote(content) ? value : withoutAbsent({ value, time_zone });
  return { data, always_allow: value === 'proceed_always' };
}

export function isFormRequest(input: unknown): input is Record<string, unknown> {
  return isRecord(input) && (input.mode === 'form' || input.mode === 'openai/form');
}

/** Who allows a picture would not expect that videos, which cost far more, go along. */
function wordAlways(tool: OwnTool): string {
  return `messages.confirmation.${tool === 'generate_media' ? 'yesAllowMediaAlways' : 'yesAllowAlways'}`;
}

/** A label is a key of the locale tables or plain text, and plain text such as "settings" may name a whole table. */
function translateLabel(label: string, replace: Record<string, string> | undefined, t: TFunction): string {
  const found: unknown = t(label, { defaultValue: label, replace, returnObjects: true });
  return typeof found === 'string' ? found : label;
}

export function numberedLabel(index: number, t: TFunction): string {
  return `${t('messages.option')} ${index + 1}`;
}
