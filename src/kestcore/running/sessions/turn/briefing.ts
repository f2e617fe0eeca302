import { isRecord } from '../../../../common/values.ts';
import type { Launch } from '../../../data/conversations/service.ts';
import { type MessageRow, type MessageService, textOf } from '../../../data/messages/service.ts';
import type { Skill } from '../../../data/skills/service.ts';

const RETOLD_ROWS = 100;
const RETOLD_LENGTH = 40_000;
/** An agent that knows of the gap can ask, and does not take what it was told first for unsaid. */
const LEFT_OUT = '[The beginning of the conversation is left out here]';
/** The length of all preloaded skills together, since they travel with every request to the model. */
const PRELOADED_LENGTH = 24_000;

/** What an agent should know throughout the conversation; empty when there is nothing. */
export function describeAssistant(skills: readonly Skill[], launch: Launch, instructions: readonly string[]): string {
  const preloaded = choosePreloaded(skills, launch.preloadedSkills);
  const skillLines = skills
    .filter((skill) => !preloaded.includes(skill))
    .map(({ name, description, location }) => `- ${name} (${location}): ${description}`);
  return [
    tagged('assistant_rules', launch.rules),
    ...instructions,
    ...preloaded.map(({ name, description, folder, text }) =>
      tagged(
        'skill',
        text,
        `Follow the skill "${name}" when it fits the task: ${description}\nIts files are in ${folder}.`,
      ),
    ),
    tagged('available_skills', skillLines.join('\n'), 'When one of these fits the task, read its file and follow it.'),
    tagged('attached_files', launch.defaultFiles.join('\n'), 'The user attached these files to the conversation.'),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Some agents name a conversation after words that they got: the first ones, which nobody wrote, or the last ones. */
export function isQuoted(title: string, instructions: readonly string[], questions: readonly string[] = []): boolean {
  const inOneLine = (text: string) => text.trim().replaceAll(/\s+/g, ' ');
  const start = inOneLine(title).replace(/\s*(…|\.{3})$/, '');
  return (
    /^<(assistant_rules|skill|available_skills|attached_files|conversation_so_far)>/.test(start) ||
    [...instructions, ...questions].some((text) => inOneLine(text).startsWith(start)) ||
    // A short instruction is not all that was quoted.
    instructions.some((text) => start.startsWith(inOneLine(text)))
  );
}

export function quoteSkill({ name, folder, text }: Skill): string {
  return tagged('skill', text, `Apply the skill "${name}" to this request. Its files are in ${folder}.`);
}

/** The end of what was said in a conversation, but for one turn. */
export function retell(messages: MessageService, conversationId: string, exceptTurnId?: string, sinceMs = 0): string {
  const rows = messages
    .listOfType(conversationId, 'text', RETOLD_ROWS)
    .filter(({ created_at }) => created_at >= sinceMs);
  const text = rows
    .filter((row) => !row.hidden && (exceptTurnId === undefined || row.backend_turn_id !== exceptTurnId))
    .filter(({ status }) => status !== 'pending')
    .map((row) => `${speakerOf(row)}: ${textOf(row)}`)
    .join('\n\n');
  const isWhole = rows.length < RETOLD_ROWS && text.length <= RETOLD_LENGTH;
  return isWhole ? text : `${LEFT_OUT}\n\n${text.slice(-RETOLD_LENGTH)}`;
}

/** Not every agent may read outside its workspace. A skill that does not fit is still listed with its place. */
function choosePreloaded(skills: readonly Skill[], names: readonly string[] = []): Skill[] {
  const chosen: Skill[] = [];
  let room = PRELOADED_LENGTH;
  for (const skill of skills) {
    if (!names.includes(skill.name) || skill.text === '' || skill.text.length > room) continue;
    chosen.push(skill);
    room -= skill.text.length;
  }
  return chosen;
}

function speakerOf({ position, content }: MessageRow): string {
  if (position === 'right') return 'User';
  return isRecord(content) && content.teammateMessage ? `Teammate ${content.senderName}` : 'Assistant';
}

/** Empty when the body is. */
export function tagged(tag: string, body: string, lead?: string): string {
  return body.trim() === '' ? '' : [`<${tag}>`, lead, body, `</${tag}>`].filter(Boolean).join('\n');
}
