import type { TFunction } from 'i18next';
import type { ChatMessage, ThinkingContent } from '../../../../common/records/message.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { asText } from '../../../base/values/fields.ts';
import { type ToolStepItem, toToolStepItems } from './tool-steps.ts';

const MEDIA_GENERATION = ['tools.actions.create', 'conversation.taskSurface.results'];
const TOOL_DISPLAY_KEYS = new Map(
  Object.entries({
    commandExecution: ['tools.shell.displayName'],
    fileChange: ['tools.fileChanges'],
    webSearch: ['tools.webSearch.displayName'],
    imageGeneration: ['settings.media.image'],
    orvel_media_models: ['settings.media.models'],
    list_media_models: ['settings.media.models'],
    orvel_media_quote: ['conversation.mediaQuote.credits'],
    orvel_media_status: ['conversation.taskSurface.title'],
    get_media_task: ['conversation.taskSurface.title'],
    orvel_open_preview: ['preview.preview'],
    orvel_publish_output: ['conversation.taskSurface.results'],
    orvel_media_generate: MEDIA_GENERATION,
    generate_media: MEDIA_GENERATION,
  }),
);
/** Such a call names the real tool in its input. */
const GENERIC_TOOL_NAMES = ['mcpToolCall', 'dynamicToolCall', 'tool_call', 'toolCall', 'function_call'];
const GENERIC_WORDS = [...GENERIC_TOOL_NAMES, 'read', 'write', 'edit', 'execute', 'search', 'other', 'fetch'];
const MAX_PARSED_INPUT_LENGTH = 65_536;
const MAX_PREVIEW_LENGTH = 160;
const MAX_LEAD_IN_LENGTH = 24;

/** A name that people can read, and the description unless it says nothing new. */
export function toolStepDisplay(step: ToolStepItem, t: TFunction): { name: string; description?: string } {
  const given = step.name.trim();
  const tool = (GENERIC_TOOL_NAMES.includes(given) && readWrappedToolName(step.input)) || given;
  const keys = TOOL_DISPLAY_KEYS.get(tool.split(/__|[.:/]/).at(-1) ?? '');
  const name = keys?.map((key) => t(key)).join(' · ') ?? (tool || t('tools.labels.tool'));
  const description = step.description?.trim() ?? '';
  const isIdle =
    [...GENERIC_WORDS, '', given, tool, name].includes(description) ||
    TOOL_DISPLAY_KEYS.has(description) ||
    description.endsWith(`:${tool}`) ||
    (!keys && tool.includes(description)) ||
    (keys && description.startsWith(`${tool} (`));
  if (isIdle) return { name, description: undefined };
  return !keys && beginsWithVerbOf(tool, description) ? { name: description } : { name, description };
}

/** Whether the words begin with the tool's verb, as "Read src/cart.ts" does for "ReadFile". */
function beginsWithVerbOf(tool: string, description: string): boolean {
  return [tool, /^[A-Z][a-z]+(?=[A-Z])/.exec(tool)?.[0]].some((verb) => verb && description.startsWith(`${verb} `));
}

export function describeActivity(rows: readonly ChatMessage[], isRunning: boolean, t: TFunction) {
  const thoughts = rows.flatMap((row) => (row.type === 'thinking' ? row.content : []));
  const steps = rows.flatMap(toToolStepItems);
  const countSteps = (wanted: ToolStepItem['status']) => steps.filter(({ status }) => status === wanted).length;
  const cancelCount = countSteps('canceled');
  const openThought = thoughts.findLast(({ status }) => status !== 'done');
  const openStep = steps.findLast(({ status }) => status === 'running' || status === 'pending');
  const thinking = openThought && (openThought.subject?.trim() || t('conversation.thinking.label'));
  const doing = openStep?.description || openStep?.name || thinking || t('conversation.stream.activityRunning');
  const isComplete = thoughts.length > 0 && !openThought;
  const done = t(isComplete ? 'conversation.thinking.complete' : 'conversation.stream.activityLabel');
  return {
    title: isRunning ? doing : done,
    summary: t('conversation.stream.activitySummary', { thoughts: thoughts.length, tools: steps.length - cancelCount }),
    failureCount: countSteps('error'),
    /** Refused, or cut off. */
    cancelCount,
    duration: isRunning ? undefined : formatThinkingTime(thoughts, t),
  };
}

/** Nothing unless every thought has ended and was timed. */
export function formatThinkingTime(thoughts: (ThinkingContent & { duration_ms?: number })[], t: TFunction) {
  const times = thoughts.map(({ status, duration, duration_ms }) => status === 'done' && (duration ?? duration_ms));
  const isTime = (time: unknown): time is number => typeof time === 'number' && Number.isFinite(time) && time >= 0;
  if (times.length === 0 || !times.every(isTime)) return undefined;
  return formatDuration(
    times.reduce((sum, time) => sum + time),
    t,
  );
}

export function formatDuration(durationMs: number, t: TFunction): string {
  const total = Math.max(Math.floor(durationMs / 1000), 0);
  const seconds = `${total % 60}${t('common.unit.second_short')}`;
  return total < 60 ? seconds : `${Math.floor(total / 60)}${t('common.unit.minute_short')} ${seconds}`;
}

/** The line that stands for a folded thought: the newest while it grows, else the first that says something. */
export function thinkingPreviewLine(text: string, isActive: boolean): string {
  const lines = text
    .split(/\r\n?|\n/)
    .map((line) =>
      line
        .trim()
        .replace(/^(#{1,6}\s+)?([-*+]\s+)?(>\s*)?(\d+\.\s+)?/, '')
        .replaceAll(/\*\*|`/g, '')
        .replaceAll(/!?\[([^\]]*)]\([^)]*\)/g, '$1'),
    )
    .filter((line) => line !== '' && line !== '---');
  const [first = '', second = first] = lines;
  const isLeadIn = first.length <= MAX_LEAD_IN_LENGTH && /[:：]$/.test(first);
  const line = isActive ? (lines.at(-1) ?? '') : isLeadIn ? second : first;
  return line.length > MAX_PREVIEW_LENGTH ? `${line.slice(0, MAX_PREVIEW_LENGTH)}…` : line;
}

function readWrappedToolName(input = ''): string | undefined {
  const call = input.length <= MAX_PARSED_INPUT_LENGTH && parseJson(input);
  if (!isRecord(call)) return undefined;
  return [call.tool, call.tool_name, call.toolName, call.name]
    .map((name) => asText(name)?.trim())
    .find((name) => name && !GENERIC_TOOL_NAMES.includes(name));
}
