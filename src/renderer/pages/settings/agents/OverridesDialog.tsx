import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { AgentOverrides, ManagedAgent } from '../../../../common/records/agent.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import formStyles from '../../../base/forms/form.module.css';
import { Alert, Button, Input } from '../../../base/kit/index.ts';
import { mergeChanges } from '../../../base/values/merge.ts';
import { withAgentRefresh } from './agent-actions.ts';
import { VariablesEditor } from './VariablesEditor.tsx';
import { findVariablesError, toVariableRows, toVariables } from './variables.ts';

interface OverridesDialogProps {
  agent: ManagedAgent;
  saved: AgentOverrides;
  onSaved(): void;
  onClosed(): void;
}

/** Where an official agent's program is, and the variables it starts with. */
export function OverridesDialog({ agent, saved, onSaved, onClosed }: OverridesDialogProps) {
  const { t } = useTranslation();
  const [path, setPath] = useState(saved.command_override ?? '');
  const [rows, setRows] = useState(() => toVariableRows(saved.env_override));
  const isBuiltIn = agent.agent_source === 'internal';

  async function save(): Promise<boolean> {
    const typed = { command_override: path.trim() || null, env_override: toVariables(rows) };
    const stored = await ipcBridge.acpConversation.getAgentOverrides.invoke({ id: agent.id });
    const overrides = mergeChanges(withEmptyFields(saved), typed, withEmptyFields(stored));
    // An empty form is how saved overrides are removed.
    if (isEmpty(overrides) && isEmpty(saved)) throw new Error(t('settings.repair.emptyOverridesError'));
    await withAgentRefresh(ipcBridge.acpConversation.setAgentOverrides.invoke({ id: agent.id, ...overrides }));
    onSaved();
    return true;
  }

  return (
    <FormDialog
      title={agent.name}
      saveText={t('settings.repair.saveAndTest')}
      failureTitle={t('common.saveFailed')}
      canSave={!findVariablesError(rows)}
      onSave={save}
      onClosed={onClosed}
    >
      {agent.status === 'missing' && (
        <Alert
          type="warning"
          title={t('settings.repair.missingTitle')}
          description={t('settings.repair.missingHint')}
        />
      )}
      {!isBuiltIn && (
        <Field
          label={t('settings.repair.pathLabel')}
          hint={t('settings.repair.pathHelp')}
          aside={
            <Button type="text" size="small" disabled={!path} onClick={() => setPath('')}>
              {t('settings.repair.resetPath')}
            </Button>
          }
        >
          {(control) => (
            <Input
              {...control}
              dir="ltr"
              value={path}
              placeholder={t('settings.repair.pathPlaceholder', { command: agent.command })}
              onChange={({ target }) => setPath(target.value)}
            />
          )}
        </Field>
      )}
      <VariablesEditor rows={rows} onChange={setRows} />
      {!isBuiltIn && <p className={formStyles.hint}>{t('settings.repair.envOauthNote')}</p>}
    </FormDialog>
  );
}

function withEmptyFields({ command_override, env_override }: AgentOverrides) {
  return { command_override: command_override || null, env_override: env_override ?? {} };
}

function isEmpty({ command_override, env_override }: AgentOverrides): boolean {
  return !command_override && Object.keys(env_override ?? {}).length === 0;
}
