import { ListPlus, Zap } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isMacPlatform } from '../../../base/platform/platform.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { hasSendKey } from '../../../base/viewport/send-key.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { eventBus } from '../../../state/events/event-bus.ts';
import { SendButton } from '../ComposerPanel.tsx';
import type { SendBoxProps } from '../send-box-props.ts';
import type { Submission } from './use-submit.ts';

export function ActionButtons({ props, submission }: { props: SendBoxProps; submission: Submission }) {
  const { t } = useTranslation();
  const { isReady, isSubmitting, isSideQuestion } = submission;
  const isHeldBack = props.sendDisabled && !isSideQuestion && !isSubmitting;
  // An agent that takes nothing now can at least be stopped, whatever stands in the text.
  const showsStop = props.loading && !isSubmitting && (isHeldBack || !(props.allowSendWhileLoading && isReady));
  // Send takes the place of Stop when the reply ends by itself, and would get the click that was meant to stop it.
  const arm = useArmed(showsStop ? 'stop' : 'send');
  const shortcut = hasSendKey() ? ` · ${t('conversation.commandQueue.enterShortcut')}` : '';
  const queueLabel = t('conversation.commandQueue.addToQueue');

  return (
    <>
      {props.onInterruptSend && (
        <IconButton icon={Zap} label={t('team.interruptAndSend')} disabled={!isReady} onClick={submission.interrupt} />
      )}
      {props.onAddToDraft && (
        <IconButton
          icon={ListPlus}
          isMirrored
          label={queueLabel}
          tooltip={`${queueLabel} · ${isMacPlatform() ? '⌘' : 'Ctrl'} + Enter`}
          disabled={!isReady || !props.value.trim()}
          onClick={submission.addToDraft}
        />
      )}
      {/* Each an element of its own: the focus would stay from Stop to Send, where a blank sends half a message. */}
      {showsStop ? (
        <SendButton
          key="stop"
          isStop
          label={t('conversation.terminal.stop')}
          tooltip={isHeldBack && isReady ? props.sendDisabledTooltip : undefined}
          onClick={({ detail }) => {
            // The second half of a double click on Send would end the reply that the first has begun.
            if (detail > 1) return;
            // Pressed with a key it has the focus, and is about to go.
            if (detail === 0) eventBus.emit('sendbox.focus', props.conversationId);
            void props.onStop();
          }}
        />
      ) : (
        <SendButton
          key="send"
          label={t('conversation.commandQueue.sendNow') + shortcut}
          isBusy={isSubmitting}
          disabled={isHeldBack || !(isReady || isSubmitting)}
          {...arm(submission.submit)}
        />
      )}
    </>
  );
}
