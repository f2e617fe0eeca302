/*
 * Lets the user pick the model and thought level of a conversation's agent, or wake a team member
 * that is asleep. All model state comes from `useAcpModelInfo`; the component adds only whether a
 * wake-up is under way. While waking is possible, a static pill that wakes the agent on click
 * takes the place of the model picker.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { RuntimeSelectorPill } from '../../base/menus/RuntimeSelectorPill.tsx';
import { isRuntimeConfigSetting } from './config-options.ts';
import { ModelPicker, StaticModelPill } from './parts/ModelPicker.tsx';
import { RuntimeSelector } from './RuntimeSelector.tsx';
import { type AcpModelSource, useAcpModelInfo } from './use-acp-model-info.ts';

interface AcpModelSelectorProps extends AcpModelSource {
  onRuntimeReadyChange?(isReady: boolean): void;
  /** For a team's member: how its agent is, and how to wake it when that is allowed. */
  warmup?: { status: string; trigger?(): Promise<unknown> };
}

const TEST_ID = 'acp-model-selector';

/** The models and thought levels that the agent of a conversation offers. */
export function AcpModelSelector({ onRuntimeReadyChange, warmup, ...source }: AcpModelSelectorProps) {
  const { t } = useTranslation();
  const state = useAcpModelInfo(source);
  const { model_info, thoughtLevel, isRuntimeReady } = state;
  // An effect event calls the latest callback without being a dependency, so a parent that passes
  // a new function on each render does not cause a new report. The effect reports on mount and
  // then when readiness changes.
  const reportReady = useEffectEvent((isReady: boolean) => onRuntimeReadyChange?.(isReady));
  useEffect(() => {
    reportReady(isRuntimeReady);
  }, [isRuntimeReady]);

  // Covers the time between the click and the moment the status says "pending".
  const [isWaking, setWaking] = useState(false);
  const isStarting = isWaking || warmup?.status === 'pending';
  // Holds the wake function or something falsy. A "dormant" member without a `trigger` gives
  // undefined, and a "pending" one gives false, so a wake-up cannot be started twice.
  const trigger = !isStarting && (warmup?.status === 'dormant' || warmup?.status === 'failed') && warmup.trigger;

  async function wake(): Promise<void> {
    if (!trigger) return;
    setWaking(true);
    // The member's status tells how it went.
    await trigger().catch(() => {});
    setWaking(false);
  }

  if (state.isLoading) return <RuntimeSelectorPill loading disabled aria-label={t('common.loading')} />;

  const isBusy = isRuntimeConfigSetting(state.setStatus);
  // `||` also replaces an empty label, which `??` would let through.
  const label = model_info?.current_model_label || t('conversation.welcome.useCliModel');
  return (
    <RuntimeSelector
      modelLabel={label}
      // The levels would hide the pill that wakes the member in their popup.
      thoughtLevel={trigger || isWaking ? null : thoughtLevel}
      loading={isBusy}
      thoughtDisabled={isBusy || (thoughtLevel !== null && state.isConfigOptionBlocked(thoughtLevel.id))}
      onSelect={state.selectThoughtLevel}
    >
      {model_info && state.canSwitch && !trigger ? (
        <ModelPicker
          testId={TEST_ID}
          label={label}
          models={model_info.available_models}
          currentModelId={model_info.current_model_id}
          loading={state.isSetting}
          disabled={isBusy}
          onSelect={state.selectModel}
        />
      ) : (
        <StaticModelPill
          testId={TEST_ID}
          label={label}
          tooltip={
            trigger
              ? t('agent.warmup.clickToWake')
              : model_info
                ? label
                : t('conversation.welcome.modelSwitchNotSupported')
          }
          loading={isStarting}
          onClick={trigger ? wake : undefined}
        />
      )}
    </RuntimeSelector>
  );
}
