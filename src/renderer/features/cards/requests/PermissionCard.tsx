import type { PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { showDirectionSigns } from '../../../../common/direction-signs.ts';
import { type PermissionRequest, wordTitle } from '../../../../common/permission-request.ts';
import type { RequestScope } from '../../../../common/records/confirmation.ts';
import { Button } from '../../../base/kit/index.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { appendDraftText, updateSendBoxDraft } from '../../composer/drafts.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { CodeText } from '../parts/CodeText.tsx';
import { CollapsibleContent } from '../parts/CollapsibleContent.tsx';
import card from '../parts/card.module.css';
import { Details } from '../parts/Disclosure.tsx';
import { Label, Note } from '../parts/marks.tsx';
import { listFacts } from './facts.ts';
import { ProposedChange } from './ProposedChange.tsx';
import { RefusalReason, useReason } from './RefusalReason.tsx';
import { RequestFacts } from './RequestFacts.tsx';
import styles from './requests.module.css';
import { useAnswer } from './use-answer.ts';

/** Some 15 lines. */
const SHOWN_HEIGHT = 280;

interface PermissionCardProps extends PropsWithChildren<PermissionRequest> {
  /** What is approved is shown openly. */
  scope: RequestScope;
  /** As the agent gives it, for who wants to look closer. */
  input?: Record<string, unknown>;
  requestKey: string;
  testIdPrefix: string;
  onConfirm(value: string): Promise<unknown>;
  /** Absent where there is nothing to explain. */
  refusal?: {
    conversationId: string;
    requestId: string;
    onRefuse(reason: string): Promise<unknown>;
    plainValues: string[];
  };
}

export function PermissionCard(props: PermissionCardProps) {
  const { requestKey, testIdPrefix, reason, description, operationKind, directory } = props;
  const { scope, input = {}, onConfirm, refusal, children } = props;
  const { command, file_changes } = scope;
  const { t } = useTranslation();
  const facts = children ? [] : listFacts(scope, props, t);
  const title = showDirectionSigns(wordTitle(props.title, command, t));
  const options = props.options.map((option, index) => ({ ...option, id: `${option.value}:${index}` }));
  const answer = useAnswer(requestKey, JSON.stringify(options.map(({ id }) => id)));
  const isSending = answer.phase === 'sending';
  const arm = useArmed(requestKey);
  const [typed, setTyped, reply] = useReason(refusal?.requestId ?? '');

  /** What was typed beside the buttons goes along with a "no". With a "yes" it moves to the composer, to be written on. */
  function confirm(value: string): Promise<unknown> {
    if (!refusal || !typed.trim()) return onConfirm(value);
    if (refusal.plainValues.includes(value)) return reply(() => refusal.onRefuse(typed));
    updateSendBoxDraft(refusal.conversationId, ({ content }) => ({ content: appendDraftText(content, typed) }));
    setTyped('');
    return onConfirm(value);
  }

  return (
    <section
      className={card.card}
      aria-label={title}
      aria-busy={isSending}
      tabIndex={-1}
      data-open-request={answer.phase !== 'sent' || undefined}
      data-testid={`${testIdPrefix}-card`}
    >
      <div className={card.stack}>
        <p className={styles.heading}>
          <bdi className={card.title}>{title}</bdi>
          <Label>{t(`messages.permissionOperation.${operationKind}`)}</Label>
        </p>
        {reason && <MarkdownView>{reason}</MarkdownView>}
        {description && (
          <p className={card.secondary}>
            <bdi>{description}</bdi>
          </p>
        )}
        {children}
        {facts.length > 0 && (
          <Proposal>
            <RequestFacts facts={facts} />
          </Proposal>
        )}
        {directory && (
          <p className={card.text}>
            <bdi>{showDirectionSigns(directory)}</bdi>
          </p>
        )}
        {command && (
          <Proposal>
            <CodeText>{command}</CodeText>
          </Proposal>
        )}
        {file_changes?.map((change) => (
          <Proposal key={change.file_name + change.file_diff}>
            <ProposedChange {...change} />
          </Proposal>
        ))}
        {!children && !command && facts.length === 0 && Object.keys(input).length > 0 && (
          <Details>
            <CodeText label={t('messages.requestDetails')}>{JSON.stringify(input, null, 2)}</CodeText>
          </Details>
        )}
      </div>
      {answer.phase === 'sent' ? (
        <Note tone="success" testId={`${testIdPrefix}-status`}>
          {t('messages.responseSentSuccessfully')}
        </Note>
      ) : (
        <fieldset className={styles.fieldset} disabled={isSending}>
          <legend className={card.caption}>{t('messages.chooseAction')}</legend>
          <div className={card.actions} data-testid={`${testIdPrefix}-options`}>
            {options.map(({ id, value, label }, index) => (
              <Button
                key={id}
                className={styles.option}
                disabled={isSending}
                loading={isSending && answer.choice === id && { icon: <Spinner /> }}
                data-testid={`${testIdPrefix}-option-${value || `option_${index}`}`}
                {...arm(() => answer.send(id, () => confirm(value)))}
              >
                {label}
              </Button>
            ))}
            {options.length === 0 && <p className={card.secondary}>{t('messages.noOptionsAvailable')}</p>}
          </div>
          {refusal && <RefusalReason {...refusal} onSend={(request) => void answer.send('reason', request)} />}
        </fieldset>
      )}
      {answer.phase === 'failed' && (
        <Note tone="error" testId={`${testIdPrefix}-error`}>
          {t('messages.permissionResponseFailed')}
        </Note>
      )}
    </section>
  );
}

/** What is to be approved. A scroll bar, which phones hide, would not tell that there is more. */
function Proposal({ children }: PropsWithChildren) {
  return (
    <CollapsibleContent maxHeight={SHOWN_HEIGHT}>
      <div className={styles.whole}>{children}</div>
    </CollapsibleContent>
  );
}
