import type { AskAnswer, AskQuestion } from '../../../../common/records/confirmation.ts';
import { fieldsOf, textOf, textsOf } from '../../../../common/values.ts';

export interface QuestionAnswerState {
  labels: string[];
  /** Stays when an option is chosen instead, for a change of mind. */
  other: string;
  otherSelected: boolean;
}

export const NO_ANSWER: QuestionAnswerState = { labels: [], other: '', otherSelected: false };

/** What an earlier page has left, by the question's place. */
export function readAnswerStates(left: unknown): Record<number, QuestionAnswerState> {
  return Object.fromEntries(
    Object.entries(fieldsOf(left)).map(([place, state]) => {
      const { labels, other, otherSelected } = fieldsOf(state);
      return [place, { labels: textsOf(labels), other: textOf(other) ?? '', otherSelected: otherSelected === true }];
    }),
  );
}

export function listTypedAnswers(states: Readonly<Record<number, QuestionAnswerState>>): string {
  const typed = Object.values(states).map(({ other, otherSelected }) => (otherSelected ? other.trim() : ''));
  return typed.filter(Boolean).join('\n');
}

/** Some agents spell a question's flags in camel case. */
export function readQuestionFlags(
  question: AskQuestion & Partial<Record<'multiSelect' | 'isSecret' | 'isOther', boolean>>,
) {
  return {
    isMultiple: question.multi_select === true || question.multiSelect === true,
    isSecret: Boolean(question.is_secret || question.isSecret),
    offersOther: question.is_other !== false && question.isOther !== false,
  };
}

/** Nothing while a question is still open that needs an answer. */
export function toAskAnswers(
  questions: readonly AskQuestion[],
  states: Readonly<Record<number, QuestionAnswerState>>,
): AskAnswer[] | undefined {
  const answers = questions.map(({ id, question }, index) => {
    const { labels, other, otherSelected } = states[index] ?? NO_ANSWER;
    const typed = otherSelected ? other.trim() : '';
    return { ...(id && { id }), question, labels: typed ? [...labels, typed] : labels };
  });
  return answers.every(({ labels }, index) => labels.length > 0 || questions[index]?.is_optional) ? answers : undefined;
}
