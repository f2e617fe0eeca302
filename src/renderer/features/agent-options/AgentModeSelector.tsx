import { clsx } from 'clsx';
import { Hand, ShieldAlert, ShieldCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { MenuHeading, MenuItem } from '../../base/menus/menu.tsx';
import { Popup } from '../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../base/menus/RuntimeSelectorPill.tsx';
import { findChoice } from '../../base/menus/select-option.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import styles from './AgentModeSelector.module.css';
import type { PermissionMode } from './permission-modes.ts';
import { type AgentModeSource, useAgentMode } from './use-agent-mode.ts';

interface AgentModeSelectorProps extends AgentModeSource {
  agent_name?: string;
  /** Stands in place of the icon of the selected mode. */
  compactLeadingIcon?: ReactNode;
}

const LEVEL_ICONS = { request: Hand, assist: ShieldCheck, full: ShieldAlert };

const getIcon = (mode: PermissionMode | undefined) => LEVEL_ICONS[mode?.level ?? 'assist'];

/** How much the agent may do without asking. On a phone the sheet has it too, and here stands only a mode that asks less. */
export function AgentModeSelector({ agent_name, compactLeadingIcon, ...source }: AgentModeSelectorProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const { modes, shownMode, selectedMode, isPending, isBusy, isBlocked, canSwitch, selectMode } = useAgentMode(source);
  if (!canSwitch && !isBlocked) return null;

  const { backend } = source;
  const selected = findChoice(modes, selectedMode);
  if (isMobile && (selected?.level === 'request' || selected === modes[0])) return null;
  const Icon = getIcon(selected);
  const pill = {
    testId: backend ? `agent-mode-selector-${backend}` : 'agent-mode-selector',
    label: modes.length > 0 ? (selected?.label ?? selectedMode) : agent_name || backend || 'Agent',
    leading: compactLeadingIcon ?? <Icon aria-hidden />,
    loading: isBusy,
    className: clsx(selected?.level === 'full' && styles.full),
    'aria-disabled': isBusy || !canSwitch,
  };
  return (
    <span
      className={styles.holder}
      title={isPending ? t('agentMode.switchPendingNextTurn') : undefined}
      data-testid="mode-selector"
      data-current-mode={shownMode}
      data-selected-mode={selectedMode}
    >
      {canSwitch ? (
        <Popup
          label={t('agentMode.switchMode')}
          testId="runtime-permission-menu"
          isDisabled={isBusy}
          renderTrigger={(trigger) => <RuntimeSelectorPill {...trigger} {...pill} />}
        >
          {(closing) => (
            <>
              <MenuHeading>{t('agentMode.switchMode')}</MenuHeading>
              {modes.map((mode) => (
                <MenuItem
                  key={mode.value}
                  icon={getIcon(mode)}
                  description={mode.description}
                  isChecked={mode.value === selectedMode}
                  className={clsx(mode.level === 'full' && styles.full)}
                  data-testid={`kestrix-mode-option-${mode.value}`}
                  data-mode={mode.value}
                  data-level={mode.level}
                  onClick={closing(() => selectMode(mode.value))}
                >
                  {mode.label}
                </MenuItem>
              ))}
            </>
          )}
        </Popup>
      ) : (
        <RuntimeSelectorPill {...pill} />
      )}
    </span>
  );
}
