import { showDirectionSigns } from '../../../../common/direction-signs.ts';
import { tellScope } from '../../../../common/permission-request.ts';
import type { AskAnswer, AskQuestion, ChangeNote, Confirmation } from '../../../../common/records/confirmation.ts';
import { errorMessage } from '../../../../common/values.ts';
import type { Reply, SessionService } from '../../../running/sessions/service.ts';
import { toCodeBlock } from './text.ts';

/** A few messages. More would fill the chat, and platforms slow that down. */
const MAX_SCOPE_LENGTH = 16_000;
const YES = /^(y|yes|allow)[.!]?$/i;
const NO = /^(n|no|deny)[.!]?$/i;
export const isYesOrNo = (text: string) => YES.test(text) || NO.test(text);
const NOTES: Record<ChangeNote, string> = {
  untoldChange: 'The assistant does not show this change.',
  deletion: 'This file will be deleted.',
  changedSince: 'This file has changed since you were asked.',
};
const HOW_TO_BE_HEARD = 'Mention me in your answer here, or I will not see it.';

export type ChatRequests = ReturnType<typeof followRequests>;

interface Asked {
  request: Confirmation;
  answers: AskAnswer[];
  /** The messages with the open question. Without them it has not reached the chat, and cannot be answered there. */
  messageIds?: string[];
}

/**
 * Puts the requests of a running turn to the chat, one at a time. Their cards in the windows work as well. `say` resolves
 * when the text has arrived, which takes as long as the platform is out of reach, and to nothing when it never will.
 */
export function followRequests(
  sessions: Pick<SessionService, 'answer' | 'listConfirmations' | 'onFrame' | 'onRequest'>,
  conversationId: string,
  say: (text: string) => Promise<string[] | undefined>,
  { isGroup, hasMarkup }: { isGroup?: boolean; hasMarkup?: boolean } = {},
) {
  let asked: Asked | undefined;
  /** The last question was answered in a window, or ended with its turn, while its reader may still be answering. */
  let wasOvertaken = false;

  function advance(): void {
    const open = sessions.listConfirmations(conversationId);
    if (open.some(({ id }) => id === asked?.request.id)) return;
    wasOvertaken ||= asked !== undefined;
    const [request] = open;
    asked = request && { request, answers: [] };
    if (asked) ask(asked);
  }

  function ask(question: Asked, reason = ''): void {
    const index = question.answers.length;
    const words = describe(question.request, index, hasMarkup);
    const text = [reason, words, isGroup && HOW_TO_BE_HEARD].filter(Boolean).join('\n\n');
    void say(text).then((ids) => {
      if (ids && question.answers.length === index) question.messageIds = [...(question.messageIds ?? []), ...ids];
    });
  }

  function settle({ id }: Confirmation, reply: Reply): void {
    try {
      sessions.answer(conversationId, id, reply);
      advance();
      wasOvertaken = false;
    } catch (error) {
      void say(errorMessage(error));
    }
  }

  /** A "yes" to something else than it was meant for could do harm. */
  function refuseLate(text: string): boolean {
    const isLate = wasOvertaken && isYesOrNo(text);
    wasOvertaken = false;
    if (isLate) void say(`The request has been settled in Orvel Rure, so "${text}" was not passed on.`);
    return isLate;
  }

  /** Whether a question is open, or the one in this message. */
  function isAsking(messageId?: string): boolean {
    return asked !== undefined && (messageId === undefined || asked.messageIds?.includes(messageId) === true);
  }

  /** False when nothing is being asked, and the text is therefore a message. Can be asked after the turn, too. */
  function take(text: string, repliesTo?: string): boolean {
    if (asked) advance();
    if (!asked) return refuseLate(text);
    const { request, answers } = asked;
    const question = isAnswerable(request) ? request.questions?.[answers.length] : undefined;
    const labels = question && readLabels(question, text);

    if (!isAsking(repliesTo)) ask(asked, 'Your answer was to something else, and was not passed on.');
    else if (!labels && NO.test(text)) settle(request, 'cancel');
    else if (!labels && (!YES.test(text) || request.questions || !isAnswerable(request))) {
      ask(asked, 'This is no answer, and was not passed on.');
    } else if (!asked.messageIds) ask(asked, 'Your answer came before this could be read.');
    else if (question && labels) {
      answers.push({ id: question.id, question: question.question, labels });
      asked.messageIds = undefined;
      if (answers.length === request.questions?.length) settle(request, { answers });
      else ask(asked);
    } else settle(request, 'proceed_once');
    return true;
  }

  const removers = [
    sessions.onRequest((request) => request.conversationId === conversationId && advance()),
    // A frame is the only sign that a request was answered in a window.
    sessions.onFrame((frame) => asked && frame.conversation_id === conversationId && advance()),
  ];

  return {
    isAsking,
    take,
    [Symbol.dispose](): void {
      wasOvertaken ||= asked !== undefined;
      asked = undefined;
      for (const remove of removers) remove();
    },
  };
}

/** A form does not fit into a chat, a secret does not belong there, and nobody may approve what he cannot read. */
function isAnswerable(request: Confirmation): boolean {
  const { options, questions } = request;
  if (questions) return !questions.some(({ is_secret, is_optional }) => is_secret || is_optional);
  return options.length > 0 && describeScope(request).length <= MAX_SCOPE_LENGTH;
}

function describe(request: Confirmation, questionIndex: number, hasMarkup?: boolean): string {
  const lines = (...texts: (string | false | undefined)[]) => texts.filter(Boolean).join('\n');
  if (!isAnswerable(request)) {
    const files = new Set(request.file_changes?.map(({ file_name }) => file_name));
    return lines(request.title, ...files, 'This can only be answered in Orvel Rure. Reply "no" to decline.');
  }
  const question = request.questions?.[questionIndex];
  if (!question) {
    const [lead, call] = ['The assistant asks for permission:', describeScope(request)];
    const { title: given, command } = request;
    // An agent may give the command in the title, too, and it does not run twice.
    const title = given === call || (command && given?.includes(command)) ? undefined : given;
    const told = hasMarkup ? [lead, toCodeBlock(lines(title, call))] : [`${lead} ${title ?? ''}`, call];
    return showDirectionSigns(lines(...told, 'Reply "yes" to allow it once, or "no".'));
  }
  const { options = [] } = question;
  const choices = options.map(({ label, description }, index) =>
    [`${index + 1}. ${label}`, description && `(${description})`].filter(Boolean).join(' '),
  );
  const numbers = question.multi_select ? 'one or more numbers' : 'a number';
  const how = `Reply with ${numbers}${question.is_other === false ? '' : ', or in your own words'}.`;
  return lines(question.question, ...choices, choices.length > 0 && how);
}

function describeScope(request: Confirmation): string {
  const directory = request.directory && `In the folder ${request.directory}`;
  return tellScope(request, { directory, notes: NOTES });
}

function readLabels({ options = [], multi_select, is_other }: AskQuestion, text: string): string[] | undefined {
  const words = text.split(/[\s,]+/);
  const chosen = words.flatMap((word) => options[Number(word) - 1]?.label ?? []);
  if (chosen.length === words.length && (multi_select || chosen.length === 1)) return chosen;
  const named = options.find(({ label }) => label.toLowerCase() === text.toLowerCase());
  if (named) return [named.label];
  return is_other === false || text === '' ? undefined : [text];
}
