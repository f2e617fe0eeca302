/*
 * Feeds the shared ChatSendBox with the models of the configured providers and the engine's
 * thought level. The desktop selector and the phone's `tools` both end in the same
 * `handleSelectModel`, which is handed `switchModel` as its way to save a choice. Saving may first
 * stop a running turn and then updates the conversation, and a failure shows as a toast.
 */
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/index.ts';
import { readStored } from '../../../base/platform/local-storage.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { stopActiveTurn } from '../../../state/conversations/turn-requests.ts';
import { getAgentErrorMessage } from '../../../state/failures/word.ts';
import type { ProviderModel } from '../../../state/models/model-providers.ts';
import { AUTO_EFFORT, supportsReasoningEffort } from '../../../state/models/reasoning-effort.ts';
import { trackChoice } from '../../agent-options/choices-under-way.ts';
import { isRuntimeConfigSetting } from '../../agent-options/config-options.ts';
import { KestrixModelSelector } from '../../agent-options/KestrixModelSelector.tsx';
import { buildModelEntries } from '../../agent-options/model-entries.tsx';
import { findProviderModel, listProviderModels, toModelEntryId } from '../../agent-options/model-menu.ts';
import { useAcpModelInfo } from '../../agent-options/use-acp-model-info.ts';
import { useKestrixModelSelection } from '../../agent-options/use-kestrix-model-selection.ts';
import { findBilledModel } from '../../composer/credit-admission.ts';
import type { OpenChat } from '../surface/open-chat.ts';
import { ChatSendBox } from './ChatSendBox.tsx';

const ENGINE_NAME = 'KestCLI';

/** The composer for the built-in engine, which works with any model of the person's providers. */
export function KestrixSendBox({ chat }: { chat: OpenChat }) {
  const { t } = useTranslation();
  const { thoughtLevel, selectThoughtLevel, setStatus } = useAcpModelInfo({ conversation_id: chat.id });
  const selection = useKestrixModelSelection({
    initialModel: chat.conversation.model,
    // The pending switch is tracked under the chat's id, the id for which `useSendMessage` settles
    // choices before it delivers. A rejection is turned into false, so the selection hook sees a
    // failed switch the same way as an update that was refused.
    onSelectModel: (provider, use_model) =>
      trackChoice(chat.id, switchModel(chat.id, { ...provider, use_model })).catch((error: unknown) => {
        toast.error(getAgentErrorMessage(error, t));
        return false;
      }),
  });
  const { current_model: model, lostModel, shownModel, providers } = selection;
  // Closed during a turn and while a runtime setting is being applied. A menu opened before that
  // can still deliver a choice, hence the stop in `switchModel`.
  const disabled = chat.runtime.isProcessing || isRuntimeConfigSetting(setStatus);

  const tools = {
    models: listProviderModels(providers),
    currentModelId: model && toModelEntryId(model),
    currentLabel: shownModel || t('conversation.welcome.selectModel'),
    noModelsText: t('conversation.welcome.selectModel'),
    // The sheet hands back an entry id, which is looked up again among the providers. An id that
    // no longer matches does nothing.
    selectModel(entryId: string): void {
      const found = findProviderModel(providers, entryId);
      if (found) void selection.handleSelectModel(found.provider, found.model);
    },
    thoughtLevel,
    selectThoughtLevel,
    disabled,
  };

  return (
    <ChatSendBox
      chat={chat}
      recipient={chat.agentName || ENGINE_NAME}
      hasModel={Boolean(model?.use_model)}
      lostModel={lostModel}
      billedModel={findBilledModel(chat.backend, model?.use_model, model?.id)}
      modelSelector={
        <KestrixModelSelector
          selection={selection}
          disabled={disabled}
          thoughtLevel={thoughtLevel}
          onSetThoughtLevel={(_optionId, value) => selectThoughtLevel(value)}
        />
      }
      modelEntries={buildModelEntries(tools, t)}
    />
  );
}

/** A turn that has begun while the menu was open is stopped first. */
async function switchModel(conversationId: string, selection: ProviderModel): Promise<boolean> {
  // With nothing stored for this chat the effort counts as automatic, and the selection is saved
  // as it came. The extra call is made for another effort, and then just when the model supports
  // one.
  const effort = readStored(`reasoning:${conversationId}`) ?? AUTO_EFFORT;
  const model =
    effort !== AUTO_EFFORT && supportsReasoningEffort(selection)
      ? unwrapBridgeResult(await ipcBridge.mediaStudio.reasoning.invoke({ model: selection, effort }))
      : selection;
  // The effort is resolved before this, so a failure there leaves the running turn alone. The
  // update comes after it, so a failed stop leaves the old model in place.
  await stopActiveTurn(conversationId);
  return Boolean(await ipcBridge.conversation.update.invoke({ id: conversationId, updates: { model } }));
}
