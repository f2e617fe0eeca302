import { RotateCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Popconfirm } from '../../base/kit/index.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { type RestartTarget, useRuntimeRestart } from './use-runtime-restart.ts';

interface RuntimeRestartButtonProps extends RestartTarget {
  availability: 'ready' | 'initializing';
  /** Says why it is not ready, in place of the usual text. */
  disabledReason?: string;
}

export function RuntimeRestartButton({ availability, disabledReason, ...target }: RuntimeRestartButtonProps) {
  const { t } = useTranslation();
  const { restart, restarting } = useRuntimeRestart(target);
  const isInitializing = availability === 'initializing';

  return (
    <Popconfirm
      title={t('agent.runtimeRestart.tooltip')}
      description={t('agent.runtimeRestart.confirmContent')}
      okText={t('common.confirm')}
      cancelText={t('common.cancel')}
      placement="bottom"
      styles={{ root: { maxInlineSize: 'min(360px, 100vw - 16px)' } }}
      disabled={isInitializing || restarting}
      onConfirm={() => void restart()}
    >
      <IconButton
        icon={RotateCw}
        label={t('agent.runtimeRestart.tooltip')}
        tooltip={isInitializing ? (disabledReason ?? t('agent.runtimeRestart.initializingTooltip')) : undefined}
        placement="bottom"
        disabled={isInitializing}
        isBusy={restarting}
      />
    </Popconfirm>
  );
}
