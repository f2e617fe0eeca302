/*
 * Feeds the shared ChatSendBox with the model choices and token usage of an agent chat. One
 * `source` goes to both the model hook and the desktop selector, so they start from the same
 * conversation and model, while `tools` carries the same choices in the form the phone's sheet
 * needs.
 */
import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { AcpModelSelector } from '../../agent-options/AcpModelSelector.tsx';
import { isRuntimeConfigSetting } from '../../agent-options/config-options.ts';
import { buildModelEntries } from '../../agent-options/model-entries.tsx';
import { useAcpModelInfo } from '../../agent-options/use-acp-model-info.ts';
import { findBilledModel } from '../../composer/credit-admission.ts';
import type { OpenChat } from '../surface/open-chat.ts';
import { ContextUsageIndicator } from '../usage/ContextUsageIndicator.tsx';
import { mergeUsage, unlessUnused } from '../usage/token-usage.ts';
import { ChatSendBox } from './ChatSendBox.tsx';

/** The composer for an agent that brings its own models. */
export function AcpSendBox({ chat }: { chat: OpenChat }) {
  const { t } = useTranslation();
  const source = { conversation_id: chat.id, initialModelId: chat.conversation.extra.current_model_id };
  const { model_info, canSwitch, setStatus, ...choices } = useAcpModelInfo(source);
  // Until the hook reports a model, the id stored with the conversation stands in, for the label
  // as well as for the billing check.
  const currentModelId = model_info?.current_model_id ?? source.initialModelId;
  // Without `canSwitch` the list is empty, but a label remains: the reported one, else the id,
  // else the translated default. An empty string falls through too.
  const tools = {
    ...choices,
    models: (canSwitch && model_info?.available_models) || [],
    currentModelId,
    currentLabel: model_info?.current_model_label || currentModelId || t('conversation.welcome.useCliModel'),
    disabled: isRuntimeConfigSetting(setStatus),
  };

  return (
    <ChatSendBox
      chat={chat}
      recipient={chat.agentName || chat.backend}
      hasModel
      billedModel={findBilledModel(chat.backend, currentModelId)}
      modelSelector={<AcpModelSelector {...source} />}
      modelEntries={buildModelEntries(tools, t)}
      sendButtonPrefix={<SessionUsageRing chat={chat} />}
    />
  );
}

function SessionUsageRing({ chat: { agent, conversation } }: { chat: OpenChat }) {
  const { loadedUsage, reportedUsage } = useStore(agent);
  const { last_token_usage, last_context_limit } = conversation.extra;
  const storedUsage = unlessUnused({ tokenUsage: last_token_usage, contextLimit: last_context_limit });
  // Folds from left to right: loaded with stored usage first, then that result with what the agent
  // reported.
  return <ContextUsageIndicator {...[loadedUsage, storedUsage, reportedUsage].reduce(mergeUsage)} />;
}
