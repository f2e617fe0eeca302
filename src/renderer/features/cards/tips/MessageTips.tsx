/*
 * Draws a tip message in the shape that `readTip` finds in its content. Managed errors and agent
 * errors have components of their own, and an `info` tip is a plain paragraph without a box. What
 * is left goes into a TipBox, as a fenced JSON block or as collapsible text. Agent errors and
 * boxed tips of type `error` end with the button that passes their text to the butler; a managed
 * error shows its code instead, and a link to the credits page where `offersCredits` is set.
 */
import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { ErrorOwnership } from '../../../../common/records/tip.ts';
import { Button } from '../../../base/kit/index.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { CodeText } from '../parts/CodeText.tsx';
import { CollapsibleContent } from '../parts/CollapsibleContent.tsx';
import card from '../parts/card.module.css';
import { Details } from '../parts/Disclosure.tsx';
import { joinLines, toCodeFence } from '../parts/format.ts';
import { Label, type Tone } from '../parts/marks.tsx';
import { type AgentErrorTip, type ManagedErrorTip, readTip } from '../read-tip.ts';
import { ButlerDiagnoseButton } from './ButlerDiagnoseButton.tsx';
import { TipBox } from './TipBox.tsx';
import styles from './tips.module.css';

const PLAIN_TIP_HEIGHT = 48;
/**
 * The Record type demands a tone for each ErrorOwnership, so a new owner does not compile until it
 * has one here.
 */
const OWNERSHIP_TONES: Record<ErrorOwnership, Tone> = {
  kestui: 'error',
  user_agent: 'warning',
  user_llm_provider: 'info',
  unknown_upstream: 'neutral',
};

export function MessageTips({ message: { content } }: { message: ChatMessage<'tips'> }) {
  const { t } = useTranslation();
  const tip = readTip(content, t);
  // The form decides which fields the tip has, so the checks below also narrow its type before it
  // is spread into a component.
  if (!tip) return null;
  if (tip.form === 'managed-error') return <ManagedError {...tip} />;
  if (tip.form === 'agent-error') return <AgentError {...tip} />;
  if (tip.form === 'info') {
    return (
      <p className={clsx(card.secondary, styles.notice)} dir="auto">
        {tip.body}
      </p>
    );
  }
  // The tone comes from the message's type, not from the tip's form: `error` and `success` pass
  // through, and other types become `warning`.
  return (
    <TipBox tone={content.type === 'error' || content.type === 'success' ? content.type : 'warning'}>
      {tip.form === 'json' ? (
        <MarkdownView>{toCodeFence(tip.body.trim(), 'json')}</MarkdownView>
      ) : (
        <CollapsibleContent maxHeight={PLAIN_TIP_HEIGHT}>
          <bdi className={card.text}>{tip.body}</bdi>
        </CollapsibleContent>
      )}
      {content.type === 'error' && <ButlerDiagnoseButton errorText={tip.body} />}
    </TipBox>
  );
}

function ManagedError({ title, body, code, offersCredits }: ManagedErrorTip) {
  const { t } = useTranslation();
  return (
    <TipBox tone="error" testId="managed-model-error">
      <p className={card.title}>{title}</p>
      <p className={card.text}>{body}</p>
      {offersCredits && (
        <div className={card.actions}>
          <Button size="small" href="#/settings/commerce?section=redeem">
            {t('settings.commerce.title')}
          </Button>
        </div>
      )}
      <Details>
        <CodeText>{code}</CodeText>
      </Details>
    </TipBox>
  );
}

/**
 * `retryable` has three states: true and false each get a label, and an undefined value gets none,
 * hence the strict comparisons. The title, body and technical text are joined for the butler, so
 * that its prompt holds what the reader sees here.
 */
function AgentError({ title, body, ownership, retryable, suggestion, technical }: AgentErrorTip) {
  const { t } = useTranslation();
  return (
    <TipBox tone="error">
      <p className={card.actions}>
        <span className={card.title}>{title}</span>
        {ownership && (
          <Label tone={OWNERSHIP_TONES[ownership]}>{t(`conversation.agentError.ownership.${ownership}`)}</Label>
        )}
        {retryable === true && <Label tone="success">{t('conversation.agentError.retryable')}</Label>}
        {retryable === false && <Label>{t('conversation.agentError.notRetryable')}</Label>}
      </p>
      <p className={card.text}>
        <bdi>{body}</bdi>
      </p>
      {suggestion && <p className={card.secondary}>{suggestion}</p>}
      {technical && (
        <Details isOpenAtFirst>
          <CodeText>{technical}</CodeText>
        </Details>
      )}
      <ButlerDiagnoseButton errorText={joinLines(title, body, technical)} />
    </TipBox>
  );
}
