/*
 * Shows what a tool wants to do and, while the call's status is `Confirming`, asks the user to
 * allow or refuse it. The question and choices come from `getToolConfirmationOptions`; the chosen
 * value is sent through `useAnswer`, which locks the form and reports a failure. In other states
 * just the subject remains.
 */
import { useTranslation } from 'react-i18next';
import type { ToolConfirmationDetails, ToolGroupItem } from '../../../../common/records/tool-call.ts';
import { Button, Radio } from '../../../base/kit/index.ts';
import { createKeptState } from '../../../state/messages/kept-state.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { FileChangesList } from '../changes/FileChangesList.tsx';
import card from '../parts/card.module.css';
import { toCodeFence } from '../parts/format.ts';
import { Note } from '../parts/marks.tsx';
import { useAnswer } from '../requests/use-answer.ts';
import { getToolConfirmationOptions } from './confirmation-options.ts';

/**
 * The choice is kept under the call's id rather than in the component's own state, so each call
 * has its own.
 */
const useOutcome = createKeptState('');

interface ToolConfirmationCardProps {
  item: ToolGroupItem;
  details: ToolConfirmationDetails;
  /**
   * Receives the value of the chosen option, such as `proceed_once`, and not its label.
   */
  onConfirm(outcome: string): Promise<unknown>;
}

export function ToolConfirmationCard({ item: { call_id, status }, details, onConfirm }: ToolConfirmationCardProps) {
  const { t } = useTranslation();
  const [outcome, setOutcome] = useOutcome(call_id);
  // `isLocked` disables the choices and puts the button into its loading state, so the outcome
  // cannot be changed or sent twice meanwhile. After a failure the note appears below the button.
  const answer = useAnswer(call_id);
  const { question, options } = getToolConfirmationOptions(details, t);
  return (
    <div className={card.card}>
      <Subject id={call_id} details={details} />
      {status === 'Confirming' && (
        <>
          <p className={card.title}>{question}</p>
          <Radio.Group
            vertical
            options={options}
            value={outcome}
            disabled={answer.isLocked}
            onChange={({ target }) => setOutcome(target.value)}
          />
          <div className={card.actions}>
            <Button
              type="primary"
              disabled={!outcome}
              loading={answer.isLocked}
              onClick={() => answer.send(outcome, () => onConfirm(outcome))}
            >
              {t('messages.confirm')}
            </Button>
          </div>
          {answer.phase === 'failed' && <Note tone="error">{t('messages.permissionResponseFailed')}</Note>}
        </>
      )}
    </div>
  );
}

/**
 * Draws the matter in question by its type: an edit as a list of one change, a command as a bash
 * block, and the other two as plain text. A missing command gives an empty block.
 */
function Subject({ id, details }: { id: string; details: ToolConfirmationDetails }) {
  switch (details.type) {
    case 'edit':
      return <FileChangesList id={id} changes={[details]} />;
    case 'exec':
      return <MarkdownView>{toCodeFence(details.command ?? '', 'bash')}</MarkdownView>;
    case 'info':
      return <p className={card.text}>{details.prompt}</p>;
    case 'mcp':
      return <p className={card.text}>{details.tool_display_name}</p>;
  }
}
