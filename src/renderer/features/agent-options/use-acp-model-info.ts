/*
 * Combines the configuration options with model names from the stream into what a model picker
 * needs. `useAcpConfigOptions` supplies the options and the way to change them, the stream
 * listener supplies a fallback, and `resolveModelInfo` merges both with the record's model.
 * Choices are sent through `switchConfigOption`, which shows the outcome. Models can be switched
 * only where the session has a model option; a streamed name is for display.
 */
import { useEffect, useMemo, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AgentModelInfo } from '../../../common/records/agent.ts';
import { isRuntimeConfigSetting } from './config-options.ts';
import { resolveModelInfo } from './parts/model-info.ts';
import { switchConfigOption } from './switch-option.ts';
import { type ConfigOptionsSource, useAcpConfigOptions } from './use-acp-config-options.ts';

export interface AcpModelSource extends ConfigOptionsSource {
  /** The model that the conversation's record names. */
  initialModelId?: string;
}

/** Model and thought level of an agent's session. Both `select…` functions tell the person how it went. */
export function useAcpModelInfo({ initialModelId, ...source }: AcpModelSource) {
  const config = useAcpConfigOptions(source);
  const { model, thoughtLevel, setStatus, setConfigOption, isConfigOptionBlocked, pendingValues } = config;
  // Repeats the default of `useAcpConfigOptions`, so that both hooks are on or off together.
  const streamed = useStreamedModelInfo(source.conversation_id, source.enabled ?? true);
  const model_info = useMemo(
    () => resolveModelInfo(model, streamed, initialModelId),
    [model, streamed, initialModelId],
  );

  async function selectModel(modelId: string): Promise<void> {
    // Choosing the model in force takes back a change that waits for the next turn.
    if (!model || modelId === (pendingValues[model.id] ?? model.currentValue)) return;
    // The boolean result is not needed, because failures have been shown by then.
    await switchConfigOption(setConfigOption, model, modelId);
  }

  async function selectThoughtLevel(value: string): Promise<void> {
    // Nothing is sent while another setting is being changed or this one is blocked.
    if (!thoughtLevel || isRuntimeConfigSetting(setStatus) || isConfigOptionBlocked(thoughtLevel.id)) return;
    // With `low` in force and `high` waiting, choosing `high` again does nothing, while choosing
    // `low` is sent and replaces the waiting change.
    if (value === (pendingValues[thoughtLevel.id] ?? thoughtLevel.currentValue)) return;
    await switchConfigOption(setConfigOption, thoughtLevel, value);
  }

  // `model_info` can come from the stream or the record before the options arrive, and that
  // already ends `isLoading`. `canSwitch` still waits for the option itself.
  return {
    model_info,
    isRuntimeReady: config.isRuntimeReady,
    canSwitch: model !== null && model.options.length > 0 && !isConfigOptionBlocked(model.id),
    isLoading: !model_info && config.isLoading,
    isSetting: setStatus.state === 'setting' && setStatus.optionId === model?.id,
    selectModel,
    thoughtLevel,
    selectThoughtLevel,
    setStatus,
    setConfigOption,
    isConfigOptionBlocked,
  };
}

/** Agents without a model option may still name their model in the stream. */
function useStreamedModelInfo(conversationId: string, isEnabled: boolean): AgentModelInfo | null {
  const [info, setInfo] = useState<AgentModelInfo | null>(null);
  useEffect(() => {
    if (!isEnabled) return;
    const stopListening = ipcBridge.acpConversation.responseStream.on((frame) => {
      if (frame.conversation_id !== conversationId || !frame.data) return;
      // Each frame replaces the former info as a whole; nothing is merged.
      if (frame.type === 'acp_model_info') setInfo(frame.data);
      if (frame.type === 'codex_model_info' && frame.data.model) {
        // This frame is read for the model's id alone, so the list stays empty and the id serves
        // as the label.
        setInfo({ current_model_id: frame.data.model, available_models: [] });
      }
    });
    // Clearing the info keeps the model of one conversation from showing up in the next.
    return () => {
      stopListening();
      setInfo(null);
    };
  }, [conversationId, isEnabled]);
  return info;
}
