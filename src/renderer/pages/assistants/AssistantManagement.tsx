import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { mutate } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { toast } from '../../base/kit/index.ts';
import { HOME_PATH } from '../../base/navigation/navigation.ts';
import { FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { isBuiltinCodexAssistant, toAssistantLocale } from '../../state/agents/assistant-identity.ts';
import { ASSISTANTS_KEY, useAssistantList } from '../../state/assistants/assistant-list.ts';
import { useAssistantOrder } from '../../state/assistants/assistant-order.ts';
import { AssistantEditorPage } from './editor/AssistantEditorPage.tsx';
import { type EditorTarget, keyOfTarget } from './editor/form.ts';
import { findUnsavedTarget, forgetUnsaved } from './editor/use-assistant-editor.ts';
import { AssistantHomeShell, type AssistantTab } from './list/AssistantHomeShell.tsx';
import { DeleteAssistantModal } from './list/DeleteAssistantModal.tsx';
import { clearOpenIntent, readOpenIntent } from './list/open-intent.ts';
import { handleToggleEnabled, reorderEnabledAssistants, reportFailure } from './list/operations.ts';

export function AssistantManagement() {
  const { t, i18n } = useTranslation();
  const navigate = useNavigate();
  const { state } = useLocation();
  const { commercial } = useAuth();
  const { assistants: all, isLoading, error, retry } = useAssistantList();
  const assistants = commercial ? all.filter(isBuiltinCodexAssistant) : all;
  const list = { assistants, assistantOrder: useAssistantOrder(), localeKey: toAssistantLocale(i18n.language) };

  const [tab, setTab] = useState<AssistantTab>('enabled');
  const [target, setTarget] = useState<EditorTarget | undefined>(findUnsavedTarget);
  const [deleting, setDeleting] = useState<Assistant>();
  const [intendedId, setIntendedId] = useState(() => readOpenIntent(state));
  const intended = assistants.find(({ id }) => id === intendedId);

  useEffect(() => {
    if (!intended) return;
    setIntendedId(undefined);
    clearOpenIntent();
    setTarget({ kind: 'edit', assistant: intended });
  }, [intended]);

  function beginNew(next: EditorTarget): void {
    setTab('mine');
    setTarget(next);
  }

  function handleDeleteRequest(assistant: Assistant): void {
    if (assistant.source === 'user') setDeleting(assistant);
    else toast.warning(t('settings.cannotDeleteBuiltin'));
  }

  async function handleDeleteConfirm(assistant: Assistant): Promise<boolean> {
    const { id } = assistant;
    try {
      await ipcBridge.assistants.delete.invoke({ id });
    } catch (failure) {
      reportFailure('Failed to delete assistant:', failure);
      return false;
    }
    forgetUnsaved({ kind: 'edit', assistant });
    await mutate(ASSISTANTS_KEY);
    setTarget(undefined);
    toast.success(t('common.success'));
    return true;
  }

  const failure =
    error && all.length === 0 ? <FailedState title={t('common.failed')} error={error} onRetry={retry} /> : null;
  return (
    <>
      {target ? (
        <AssistantEditorPage
          key={keyOfTarget(target)}
          target={target}
          assistants={assistants}
          localeKey={list.localeKey}
          onDelete={handleDeleteRequest}
          onBack={() => setTarget(undefined)}
        />
      ) : (
        <AssistantHomeShell
          {...list}
          tab={tab}
          placeholder={isLoading ? <Skeleton rows={5} /> : failure}
          onTabChange={setTab}
          onCreate={() => beginNew({ kind: 'create' })}
          onDuplicate={(assistant) => beginNew({ kind: 'duplicate', assistant })}
          onOpenDetail={(assistant) => setTarget({ kind: 'edit', assistant })}
          onDelete={handleDeleteRequest}
          onToggleEnabled={({ id }, enabled) => void handleToggleEnabled(list, id, enabled)}
          onReorderEnabled={(movedId, targetId) => void reorderEnabledAssistants(list, movedId, targetId)}
          onStartChat={({ id }) => navigate(HOME_PATH, { state: { selectedAssistantId: id } })}
        />
      )}
      {deleting && (
        <DeleteAssistantModal
          activeAssistant={deleting}
          onConfirm={() => handleDeleteConfirm(deleting)}
          onClosed={() => setDeleting(undefined)}
        />
      )}
    </>
  );
}
