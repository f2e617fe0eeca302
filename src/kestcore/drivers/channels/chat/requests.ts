import type { AskAnswer, AskQuestion, Confirmation } from '../../../../common/records/confirmation.ts';
import { errorMessage } from '../../../../common/values.ts';
import type { Reply, SessionService } from '../../../running/sessions/service.ts';

const PATIENCE_MS = 10 * 60_000;
/** A "yes" that comes sooner was written before its question could be read, such as one that was sent twice. */
export const READING_MS = 1_500;
const YES = /^(y|yes|allow)[.!]?$/i;
const NO = /^(n|no|deny)[.!]?$/i;

export type ChatRequests = ReturnType<typeof followRequests>;

/** Puts the requests of a running turn to the chat, one at a time. Their cards in the windows work as well. */
export function followRequests(
  sessions: Pick<SessionService, 'answer' | 'listConfirmations' | 'onFrame' | 'onRequest'>,
  conversationId: string,
  say: (text: string) => void,
) {
  let asked: { request: Confirmation; answers: AskAnswer[]; saidAtMs: number; timer: NodeJS.Timeout } | undefined;

  function advance(): void {
    const open = sessions.listConfirmations(conversationId);
    if (open.some(({ id }) => id === asked?.request.id)) return;
    clearTimeout(asked?.timer);
    const [request] = open;
    asked = request && {
      request,
      answers: [],
      saidAtMs: Date.now(),
      timer: setTimeout(giveUp, PATIENCE_MS, request),
    };
    if (request) say(describe(request, 0));
  }

  function settle({ id }: Confirmation, reply: Reply): void {
    try {
      sessions.answer(conversationId, id, reply);
      advance();
    } catch (error) {
      say(errorMessage(error));
    }
  }

  function giveUp(request: Confirmation): void {
    say('There was no answer, so the request was denied.');
    settle(request, 'cancel');
  }

  /** False when nothing is being asked, and the text is therefore a message. */
  function take(text: string): boolean {
    const open = sessions.listConfirmations(conversationId);
    if (!asked || !open.some(({ id }) => id === asked?.request.id)) return false;
    const { request, answers } = asked;
    const question = isAnswerable(request) ? request.questions?.[answers.length] : undefined;
    const labels = question && readLabels(question, text);

    if (question && labels) {
      answers.push({ id: question.id, question: question.question, labels });
      if (answers.length === request.questions?.length) settle(request, { answers });
      else say(describe(request, answers.length));
    } else if (NO.test(text)) settle(request, 'cancel');
    else if (!YES.test(text) || request.options.length === 0) askAgain('This is no answer, and was not passed on.');
    else if (Date.now() - asked.saidAtMs < READING_MS) askAgain('Your "yes" came before this could be read.');
    else settle(request, 'proceed_once');
    return true;
  }

  function askAgain(reason: string): void {
    if (!asked) return;
    asked.saidAtMs = Date.now();
    say(`${reason}\n\n${describe(asked.request, asked.answers.length)}`);
  }

  const removers = [
    sessions.onRequest((request) => request.conversationId === conversationId && advance()),
    // A frame is the only sign that a request was answered in a window.
    sessions.onFrame((frame) => asked && frame.conversation_id === conversationId && advance()),
  ];

  return {
    take,
    [Symbol.dispose](): void {
      clearTimeout(asked?.timer);
      for (const remove of removers) remove();
    },
  };
}

/** A form does not fit into a chat, and a secret does not belong there. */
function isAnswerable({ options, questions }: Confirmation): boolean {
  return questions ? !questions.some(({ is_secret }) => is_secret) : options.length > 0;
}

function describe(request: Confirmation, questionIndex: number): string {
  const lines = (...texts: (string | false | undefined)[]) => texts.filter(Boolean).join('\n');
  if (!isAnswerable(request))
    return lines(request.title, 'This can only be answered in Orvel Rure. Reply "no" to decline.');
  const question = request.questions?.[questionIndex];
  if (!question) {
    const lead = `The assistant asks for permission: ${request.title ?? ''}`;
    return lines(lead, request.command_type ?? request.description, 'Reply "yes" to allow it once, or "no".');
  }
  const choices = question.options?.map(({ label }, index) => `${index + 1}. ${label}`) ?? [];
  const how = question.multi_select ? 'Reply with one or more numbers.' : 'Reply with a number.';
  return lines(question.question, ...choices, choices.length > 0 && how);
}

function readLabels({ options = [], multi_select, is_other }: AskQuestion, text: string): string[] | undefined {
  const words = text.split(/[\s,]+/);
  const chosen = words.flatMap((word) => options[Number(word) - 1]?.label ?? []);
  if (chosen.length === words.length && (multi_select || chosen.length === 1)) return chosen;
  const named = options.find(({ label }) => label.toLowerCase() === text.toLowerCase());
  if (named) return [named.label];
  return is_other === false || text === '' ? undefined : [text];
}
