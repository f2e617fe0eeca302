import type { FormEvent, PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import card from '../parts/card.module.css';
import { Note } from '../parts/marks.tsx';
import type { useAnswer } from './use-answer.ts';

/** One of the two ways to end a request. */
interface Reply {
  label: string;
  /** Stands in place of the buttons afterwards. */
  outcome: string;
  send(): Promise<unknown>;
}

interface AnswerFormProps extends PropsWithChildren {
  testId: string;
  answer: ReturnType<typeof useAnswer>;
  canSubmit: boolean;
  submit: Reply;
  decline: Reply;
}

/** The frame of a request that is filled in and sent, or declined. */
export function AnswerForm({ testId, answer, canSubmit, submit, decline, children }: AnswerFormProps) {
  const { t } = useTranslation();
  const isSending = answer.phase === 'sending';

  function onSubmit(event: FormEvent): void {
    event.preventDefault();
    if (canSubmit) void answer.send('submit', submit.send);
  }

  return (
    <form className={card.card} noValidate aria-busy={isSending} data-testid={testId} onSubmit={onSubmit}>
      {children}
      {answer.phase === 'sent' ? (
        <Note tone="success" testId={`${testId}-status`}>
          {(answer.choice === 'submit' ? submit : decline).outcome}
        </Note>
      ) : (
        <div className={card.actions}>
          <Button
            type="primary"
            htmlType="submit"
            disabled={!canSubmit}
            loading={isSending && { icon: <Spinner /> }}
            data-testid={`${testId}-submit`}
          >
            {submit.label}
          </Button>
          <Button
            disabled={isSending}
            data-testid={`${testId}-decline`}
            onClick={() => answer.send('decline', decline.send)}
          >
            {decline.label}
          </Button>
        </div>
      )}
      {answer.phase === 'failed' && <Note tone="error">{t('conversation.elicitation.failed')}</Note>}
    </form>
  );
}
