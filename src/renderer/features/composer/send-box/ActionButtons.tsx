import { ListPlus, Zap } from 'lucide-react';
import type { MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { isMacPlatform } from '../../../base/platform/platform.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { SendButton } from '../ComposerPanel.tsx';
import type { SendBoxProps } from '../send-box-props.ts';
import type { Submission } from './use-submit.ts';

/** A click leaves the focus in the text, ready for the next message. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

export function ActionButtons({ props, submission }: { props: SendBoxProps; submission: Submission }) {
  const { t } = useTranslation();
  const { isReady, isSubmitting, isSideQuestion } = submission;
  const showsStop = props.loading && !isSubmitting && !(props.allowSendWhileLoading && isReady);
  const isHeldBack = props.sendDisabled && !isSideQuestion && !isSubmitting;
  const sendHint = `${t('conversation.commandQueue.sendNow')} · ${t('conversation.commandQueue.enterShortcut')}`;
  const queueLabel = t('conversation.commandQueue.addToQueue');

  return (
    <>
      {props.onInterruptSend && (
        <IconButton
          icon={Zap}
          label={t('team.interruptAndSend')}
          disabled={!isReady}
          onMouseDown={keepFocus}
          onClick={submission.interrupt}
        />
      )}
      {props.onAddToDraft && (
        <IconButton
          icon={ListPlus}
          isMirrored
          label={queueLabel}
          tooltip={`${queueLabel} · ${isMacPlatform() ? '⌘' : 'Ctrl'} + Enter`}
          disabled={!isReady || !props.value.trim()}
          onMouseDown={keepFocus}
          onClick={submission.addToDraft}
        />
      )}
      {showsStop ? (
        <SendButton isStop label={t('conversation.terminal.stop')} onMouseDown={keepFocus} onClick={props.onStop} />
      ) : (
        <SendButton
          label={(isHeldBack && props.sendDisabledTooltip) || sendHint}
          isBusy={isSubmitting}
          disabled={isHeldBack || !(isReady || isSubmitting)}
          onMouseDown={keepFocus}
          onClick={submission.submit}
        />
      )}
    </>
  );
}
