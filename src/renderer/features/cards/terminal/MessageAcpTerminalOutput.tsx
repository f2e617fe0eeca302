/*
 * Draws the card of one terminal command: the command line, its state, a stop button while it
 * runs, and its output. The exit_status decides nearly everything: as long as there is none, the
 * command counts as running, which keeps the stop button, the busy dot and the unfolded output on
 * screen. describeExit turns that record into a tone and a text, and the tone goes on to Output to
 * choose its caption. What a person has done, asking for a stop or unfolding the output, is kept
 * under the terminal's id.
 */
import { clsx } from 'clsx';
import { Check, Copy, SquareTerminal } from 'lucide-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { AcpTerminalOutputContent } from '../../../../common/records/tool-call.ts';
import { Button } from '../../../base/kit/index.ts';
import { cutLongWords, limitAccents } from '../../../base/values/text.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { createKeptState } from '../../../state/messages/kept-state.ts';
import card from '../parts/card.module.css';
import { StatusDot } from '../parts/marks.tsx';
import { useCopy } from '../parts/use-copy.ts';
import { useFollowEnd } from '../parts/use-follow-end.ts';
import { useUnfolded } from '../parts/use-unfolded.ts';
import styles from './terminal.module.css';
import { describeExit, readTerminalOutput } from './terminal-text.ts';

const COPIED_MS = 1500;

/**
 * StopButton looks the flag up by terminal id, so a stop requested for one terminal does not
 * disable the button of another.
 */
const useKilling = createKeptState(false);

export function MessageAcpTerminalOutput({ message }: { message: ChatMessage<'acp_terminal_output'> }) {
  const { t } = useTranslation();
  const { conversation_id, content } = message;
  const { terminal_id, command = '', exit_status } = content;
  // Without an id there is nothing to stop and no key for the kept state. The return stands after
  // the component's one hook; a hook added below it would be called conditionally.
  if (!terminal_id) return null;
  const status = describeExit(exit_status, t);
  return (
    <div className={card.frame} data-testid="terminal-card">
      <div className={clsx(card.line, styles.header)}>
        <SquareTerminal size={14} aria-hidden />
        <div className={clsx(card.grow, styles.title)}>
          <EllipsisText dir="ltr">
            <code>{command}</code>
          </EllipsisText>
        </div>
        <span className={clsx(card.line, styles.status)} data-tone={status.tone} data-testid="terminal-card-status">
          <StatusDot tone={status.tone} isBusy={!exit_status} />
          <span>{status.text}</span>
        </span>
        {!exit_status && <StopButton conversation_id={conversation_id} terminal_id={terminal_id} />}
      </div>
      <div className={clsx(card.line, styles.row, styles.command)} dir="ltr" data-testid="terminal-card-command">
        <code className={clsx(card.grow, card.text)}>{command}</code>
        <CopyButton text={command} label={t('conversation.terminal.copyCommand')} />
      </div>
      <Output content={content} hasFailed={status.tone === 'error' || status.tone === 'warning'} />
    </div>
  );
}

/** It goes when the command's end is reported, not when the request is answered. */
function StopButton(terminal: { conversation_id: string; terminal_id: string }) {
  const { t } = useTranslation();
  const [isKilling, setKilling] = useKilling(terminal.terminal_id);

  // A rejected request clears the flag, which enables the button for another try. After an
  // accepted one the flag stays set, and the button stays disabled until the card drops it.
  function kill(): void {
    setKilling(true);
    ipcBridge.conversation.killTerminal.invoke(terminal).catch((error: unknown) => {
      console.error('[MessageAcpTerminalOutput] kill failed:', error);
      setKilling(false);
    });
  }

  return (
    <Button size="small" disabled={isKilling} data-testid="terminal-card-stop" onClick={kill}>
      {t(isKilling ? 'conversation.terminal.stopping' : 'conversation.terminal.stop')}
    </Button>
  );
}

function Output({ content, hasFailed }: { content: AcpTerminalOutputContent; hasFailed: boolean }) {
  const { t } = useTranslation();
  // Stripping and splitting go over the whole output, so they are repeated for a new output but
  // not when the card is unfolded or the command ends.
  const { text, tail, hiddenCount } = useMemo(() => readTerminalOutput(content.output), [content.output]);
  const [isExpanded, setExpanded] = useUnfolded(`terminal:${content.terminal_id}`);
  const isRunning = !content.exit_status;
  const following = useFollowEnd<HTMLPreElement>(isRunning || isExpanded);
  // A running command keeps its empty box for the output to come, while a finished one that
  // printed nothing gets no section. This must stay below the hooks, whose number may not change
  // between two drawings.
  if (!text && !isRunning) return null;

  // A running command is never folded, however long its output. Once it has ended, 13 lines give a
  // hiddenCount of 1, so the last 12 are drawn under a button offering one more; 12 lines give 0
  // and are drawn whole.
  const isCollapsed = hiddenCount > 0 && !isExpanded && !isRunning;
  // The notice stands before the whole text, where the cut was made. The collapsed tail goes
  // without it, and so does the copied text.
  const cutNotice = content.truncated ? `…${t('conversation.terminal.truncated')}\n` : '';
  return (
    <div className={styles.section}>
      <div className={clsx(card.line, styles.row)}>
        <span className={clsx(card.grow, card.caption)}>
          {t(hasFailed ? 'conversation.terminal.errorOutput' : 'conversation.terminal.output')}
        </span>
        <CopyButton text={text} label={t('conversation.terminal.copyOutput')} />
      </div>
      {isCollapsed && (
        <button
          type="button"
          className={clsx(card.caption, styles.more)}
          data-testid="terminal-card-show-more"
          onClick={() => setExpanded(true)}
        >
          {t('conversation.terminal.showMoreLines', { count: hiddenCount })}
        </button>
      )}
      <pre
        className={styles.output}
        data-collapsed={isCollapsed}
        data-failed={hasFailed}
        data-testid="terminal-card-output"
        {...following}
      >
        {cutLongWords(limitAccents(isCollapsed ? tail : cutNotice + text))}
      </pre>
    </div>
  );
}

/**
 * Each button calls useCopy for itself, so copying the command does not put the check mark on the
 * output's button.
 */
function CopyButton({ text, label }: { text: string; label: string }) {
  const { isCopied, copy } = useCopy(COPIED_MS);
  return <IconButton size="small" icon={isCopied ? Check : Copy} label={label} onClick={() => copy(text)} />;
}
