/*
 * Offers a button that restarts the agent's runtime of a conversation after a confirmation, and
 * reports the outcome as a toast. The session's status blocks it while the agent starts, and its
 * own state blocks it while a restart runs. A ref beside that state guards against a second call
 * before the next render.
 */
import { RotateCw } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { hasErrorCode } from '../../../../common/values.ts';
import { Popconfirm, toast } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import type { AgentSession } from '../stream/agent-session.ts';
import { restartRuntime } from './restart-runtime.ts';

export function RuntimeRestartButton({ conversationId, session }: { conversationId: string; session: AgentSession }) {
  const { t } = useTranslation();
  const isInitializing = useStore(session, ({ status }) => status === 'starting');
  const [isRestarting, setRestarting] = useState(false);
  // The confirmation can be clicked twice before it has faded.
  const isUnderWay = useRef(false);

  async function restart(): Promise<void> {
    // The ref changes at once, while isRestarting is seen only after a render, too late for a
    // quick second click.
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    setRestarting(true);
    try {
      await restartRuntime(conversationId);
      toast.success(t('agent.runtimeRestart.success'));
    } catch (error) {
      // A busy team member gets a message of its own, and any other error the general one.
      const isBusy = hasErrorCode(error, 'TEAM_MEMBER_BUSY');
      toast.error(t(isBusy ? 'agent.runtimeRestart.processingTooltip' : 'agent.runtimeRestart.failed'));
    } finally {
      // Done after a failure too, so that the user can try again.
      isUnderWay.current = false;
      setRestarting(false);
    }
  }

  // During the start both the confirmation and the button are disabled, and the tooltip says why.
  // During a restart the button shows that it is busy and the confirmation stays shut.
  return (
    <Popconfirm
      title={t('agent.runtimeRestart.tooltip')}
      description={t('agent.runtimeRestart.confirmContent')}
      okText={t('common.confirm')}
      cancelText={t('common.cancel')}
      placement="bottomRight"
      styles={{ root: { maxInlineSize: 360 } }}
      disabled={isInitializing || isRestarting}
      onConfirm={() => void restart()}
    >
      <IconButton
        icon={RotateCw}
        label={t('agent.runtimeRestart.tooltip')}
        tooltip={isInitializing ? t('agent.runtimeRestart.initializingTooltip') : undefined}
        placement="bottom"
        disabled={isInitializing}
        isBusy={isRestarting}
      />
    </Popconfirm>
  );
}
