import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../base/forms/feedback.ts';
import { findChoice, type SelectChoice } from '../../base/menus/select-option.ts';
import { trackChoice } from './choices-under-way.ts';
import { type ConfigOptionsPort, isRuntimeConfigSetting } from './config-options.ts';
import { describeMode } from './permission-modes.ts';
import { switchConfigOption } from './switch-option.ts';
import { useAcpConfigOptions } from './use-acp-config-options.ts';

export interface AgentModeSource {
  backend?: string;
  conversation_id?: string;
  /** Shown until the agent reports its mode. Without a conversation it is the caller's current choice. */
  initialMode?: string;
  /** Offered until the agent reports its modes. */
  dynamicModes?: SelectChoice[];
  /** Receives the choice when there is no conversation. */
  onModeSelect?(mode: string): void;
  onModeChanged?(mode: string): Promise<unknown>;
  modeLabelFormatter?(mode: SelectChoice): string;
  beforeRuntimeSync?(): Promise<unknown>;
  beforeRuntimeSet?(): Promise<unknown>;
  configOptionsPort?: ConfigOptionsPort;
}

/** The permission mode, for its pill and for the action sheet of a phone. */
export function useAgentMode(source: AgentModeSource, describe: typeof describeMode = describeMode) {
  const { backend, conversation_id = '', initialMode, dynamicModes = [], onModeSelect, onModeChanged } = source;
  const { t } = useTranslation();
  const config = useAcpConfigOptions({
    conversation_id,
    enabled: conversation_id !== '',
    prepareRuntime: source.beforeRuntimeSync,
    prepareSetRuntime: source.beforeRuntimeSet,
    configOptionsPort: source.configOptionsPort,
  });
  const option = config.mode ?? { id: 'mode', category: 'mode', currentValue: null, options: [] };
  const offered = option.options.length > 0 ? option.options : dynamicModes;
  const modes = offered.map((mode) => describe(mode, backend, t, source.modeLabelFormatter));
  const shownMode =
    option.currentValue ?? (findChoice(modes, initialMode) ?? modes[0])?.value ?? initialMode ?? 'default';
  const selectedMode = config.pendingValues[option.id] ?? shownMode;
  const isBlocked = config.isConfigOptionBlocked(option.id);

  async function selectMode(mode: string): Promise<void> {
    if (!conversation_id) onModeSelect?.(mode);
    // One choice with what follows from it: in between, a member would still run under what its leader has lost.
    else await trackChoice(conversation_id, changeMode(mode)).catch(toastFailure('agent.config.failed'));
  }

  async function changeMode(mode: string): Promise<void> {
    if (await switchConfigOption(config.setConfigOption, option, mode)) await onModeChanged?.(mode);
  }

  return {
    modes,
    shownMode,
    /** The mode that waits for the next turn, else the one in force. */
    selectedMode,
    isPending: selectedMode !== shownMode,
    isBusy: isRuntimeConfigSetting(config.setStatus),
    isBlocked,
    canSwitch: modes.length > 0 && Boolean(conversation_id || onModeSelect) && !isBlocked,
    selectMode,
  };
}
