import { clsx } from 'clsx';
import { type ComponentRef, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { AskQuestion } from '../../../../common/records/confirmation.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { Checkbox, Input, Radio } from '../../../base/kit/index.ts';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import card from '../parts/card.module.css';
import { AnswerForm } from './AnswerForm.tsx';
import { createBegunAnswer } from './begun-answer.ts';
import {
  listTypedAnswers,
  NO_ANSWER,
  type QuestionAnswerState,
  readAnswerStates,
  readQuestionFlags,
  toAskAnswers,
} from './questions.ts';
import styles from './requests.module.css';
import { useAnswer } from './use-answer.ts';

/** Stands for "Other" among the radio buttons, and is never sent. */
const ASK_OTHER_OPTION_VALUE = '__kestui_other__';

const useAnswerStates = createBegunAnswer<Record<number, QuestionAnswerState>>(
  {},
  { key: 'orvel.question-answers', read: readAnswerStates, toText: listTypedAnswers },
);

export function QuestionCard({ message: { id, conversation_id, content } }: { message: ChatMessage<'ask'> }) {
  const { t } = useTranslation();
  const request = { conversation_id, request_id: content.request_id || id };
  const { questions } = content;
  const isSecret = Array.isArray(questions) && questions.some((question) => readQuestionFlags(question).isSecret);
  const [states, setStates, reply] = useAnswerStates(request.request_id, isSecret);
  const answer = useAnswer(`${id}:${request.request_id}`);
  if (!Array.isArray(questions) || questions.length === 0) return null;

  const answers = toAskAnswers(questions, states);
  const { answerAsk } = ipcBridge.conversation;
  return (
    <AnswerForm
      testId="message-question"
      answer={answer}
      canSubmit={answers !== undefined}
      submit={{
        label: t('messages.askSubmit'),
        outcome: t('messages.askAnswered'),
        send: () => reply(() => answerAsk.invoke({ ...request, answers })),
      }}
      decline={{
        label: t('messages.askDecline'),
        outcome: t('messages.askDeclined'),
        send: () => reply(() => answerAsk.invoke({ ...request, decline: true })),
      }}
    >
      <div className={clsx(card.stack, styles.questions)}>
        {[...questions.entries()].map(([place, question]) => (
          <Question
            key={place}
            place={place}
            question={question}
            state={states[place] ?? NO_ANSWER}
            disabled={answer.isLocked}
            onChange={(change) => setStates({ ...states, [place]: { ...NO_ANSWER, ...states[place], ...change } })}
          />
        ))}
      </div>
    </AnswerForm>
  );
}

interface QuestionProps {
  place: number;
  question: AskQuestion;
  state: QuestionAnswerState;
  disabled: boolean;
  onChange(change: Partial<QuestionAnswerState>): void;
}

function Question(props: QuestionProps) {
  const { place, question, state, disabled, onChange } = props;
  const { t } = useTranslation();
  const [isOtherClicked, setOtherClicked] = useState(false);
  const ownAnswer = useRef<ComponentRef<typeof Input>>(null);
  const hasOptions = Boolean(question.options?.length);
  const TextInput = readQuestionFlags(question).isSecret ? SecretInput : Input;

  function callOwnAnswer(): void {
    setOtherClicked(true);
    // With the second click of a double one it is there already.
    ownAnswer.current?.focus();
  }

  return (
    <fieldset className={styles.fieldset} data-testid={`message-question-item-${place}`}>
      <legend>
        {question.header && (
          <span className={clsx(card.caption, styles.block)}>
            <bdi>{question.header}</bdi>
          </span>
        )}
        <bdi className={card.title}>{question.question}</bdi>
      </legend>
      <div className={card.stack}>
        {hasOptions && <Choices {...props} onOtherClicked={callOwnAnswer} />}
        {(!hasOptions || state.otherSelected) && (
          <TextInput
            ref={ownAnswer}
            autoFocus={isOtherClicked}
            dir="auto"
            autoComplete="off"
            aria-label={question.question}
            placeholder={t('messages.askOtherPlaceholder')}
            disabled={disabled}
            value={state.other}
            data-testid={`message-question-other-input-${place}`}
            onChange={({ target }) => onChange({ other: target.value, otherSelected: true })}
          />
        )}
      </div>
    </fieldset>
  );
}

function Choices(props: QuestionProps & { onOtherClicked(): void }) {
  const { place, question, state, disabled, onChange, onOtherClicked } = props;
  const { t } = useTranslation();
  const name = useId();
  const { isMultiple, offersOther } = readQuestionFlags(question);
  const group = { name, disabled, className: styles.choices };
  const Choice = isMultiple ? Checkbox : Radio;
  const choices = question.options?.map(({ label, description }) => (
    <Choice key={label} value={label} data-testid={`message-question-option-${place}-${label}`}>
      <bdi className={card.text}>{label}</bdi>
      {description && (
        <span className={clsx(card.secondary, styles.block)}>
          <bdi>{description}</bdi>
        </span>
      )}
    </Choice>
  ));

  function chooseOne(value: string): void {
    const otherSelected = value === ASK_OTHER_OPTION_VALUE;
    onChange({ labels: otherSelected ? [] : [value], otherSelected });
  }

  if (isMultiple) {
    return (
      <Checkbox.Group {...group} value={state.labels} onChange={(labels) => onChange({ labels })}>
        {choices}
      </Checkbox.Group>
    );
  }
  return (
    <Radio.Group
      {...group}
      value={state.otherSelected ? ASK_OTHER_OPTION_VALUE : state.labels[0]}
      onChange={({ target }) => chooseOne(target.value)}
    >
      {choices}
      {offersOther && (
        <Radio
          value={ASK_OTHER_OPTION_VALUE}
          data-testid={`message-question-option-${place}-other`}
          // The arrow keys, which only pass by, count no click.
          onClick={({ detail }) => detail > 0 && onOtherClicked()}
        >
          {t('messages.askOther')}
        </Radio>
      )}
    </Radio.Group>
  );
}
