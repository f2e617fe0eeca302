/*
 * Offers two actions for a member's agent, restarting its runtime and resetting its context. Each
 * menu item only opens a confirmation, and the work starts when that is accepted. While either
 * action runs, the trigger shows as busy and both are blocked, so they cannot overlap from this
 * menu. The parent is told through `onChanged` so that it can refresh what it knows of the member.
 */
import { Ellipsis, Eraser, RotateCw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MemberAvailability, TeamSlot } from '../../../../common/records/team.ts';
import { dialog, toast } from '../../../base/kit/index.ts';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { revalidateAcpConfigOptions } from '../../../features/agent-options/use-acp-config-options.ts';
import { useRuntimeRestart } from '../../../features/chat/use-runtime-restart.ts';
import { availabilityReasonKey, teamErrorReasonKey } from '../model/availability.ts';
import type { SlotAddress } from './member-calls.ts';
import styles from './TeamMemberPane.module.css';

/**
 * A prefix for translation keys, not a key by itself.
 */
const RESET = 'team.agentActions.contextReset';

interface TeamAgentActionsMenuProps {
  member: TeamSlot;
  slot: SlotAddress;
  availability: MemberAvailability;
  onChanged(): Promise<unknown>;
}

export function TeamAgentActionsMenu({ member, slot, availability, onChanged }: TeamAgentActionsMenuProps) {
  const { t } = useTranslation();
  const { conversation_id, context_reset, assistant_name: memberName } = member;
  const { restart, restarting } = useRuntimeRestart({ conversation_id, team: slot });
  const [isResetting, setResetting] = useState(false);
  const isWorking = restarting || isResetting;

  async function reset(): Promise<void> {
    setResetting(true);
    try {
      // The answer carries two results. The context may be reset while the runtime is not ready
      // again, which is the partial success below. Only a status of "completed" counts as reset at
      // all.
      const { reset_status, runtime_status } = await ipcBridge.team.resetAgentContext.invoke(slot);
      if (reset_status !== 'completed') toast.error(t(`${RESET}.notApplied`));
      else if (runtime_status === 'ready') toast.success(t(`${RESET}.success`, { memberName }));
      else toast.warning(t(`${RESET}.partialSuccess`, { memberName }));
      // Runs after every answer, also when the reset was not applied. The menu stays busy until
      // both are done, and a failure in either is reported like a failed reset.
      await Promise.all([revalidateAcpConfigOptions(conversation_id), onChanged()]);
    } catch (error) {
      toast.error(t(teamErrorReasonKey(error)));
    } finally {
      // In `finally`, because an error would otherwise leave the menu disabled.
      setResetting(false);
    }
  }

  const askToRestart = () =>
    dialog.confirm({
      title: t('agent.runtimeRestart.tooltip'),
      content: t('agent.runtimeRestart.confirmContent'),
      okText: t('common.confirm'),
      cancelText: t('common.cancel'),
      // `onChanged` is called only if the restart reports success. `void` hides the promise from
      // the dialog, so progress shows on the menu's trigger instead.
      onOk: () => void restart().then((isRestarted) => isRestarted && onChanged()),
    });

  const askToReset = () =>
    dialog.confirm({
      title: t(`${RESET}.confirmTitle`, { memberName }),
      content: t(`${RESET}.confirmContent`),
      okText: t(`${RESET}.confirm`),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => void reset(),
    });

  // Builds the shared props of a menu item. A ready item explains what it does; any other state
  // gives the reason and disables it. A running action disables it too, but keeps the normal
  // description. For the reset, the state comes from the member's availability if a reset is
  // supported, and otherwise from `context_reset`, which has its own reason.
  function describe(state: MemberAvailability, descriptionKey: string) {
    const description = t(state === 'ready' ? descriptionKey : availabilityReasonKey(state));
    return { description, title: description, disabled: state !== 'ready' || isWorking };
  }

  const label = t('team.agentActions.label');
  return (
    <Popup
      label={label}
      side="bottom"
      align="end"
      isDisabled={isWorking}
      renderTrigger={(trigger) => <IconButton icon={Ellipsis} label={label} isBusy={isWorking} {...trigger} />}
    >
      {(closing) => (
        <>
          <MenuItem
            icon={RotateCw}
            {...describe(availability, 'team.agentActions.reconnectDescription')}
            onClick={closing(askToRestart)}
          >
            {t('agent.runtimeRestart.tooltip')}
          </MenuItem>
          <MenuItem
            icon={Eraser}
            className={styles.danger}
            {...describe(context_reset.supported ? availability : context_reset.availability, `${RESET}.description`)}
            onClick={closing(askToReset)}
          >
            {t(`${RESET}.title`)}
          </MenuItem>
        </>
      )}
    </Popup>
  );
}
