import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input } from '../../../base/kit/index.ts';
import { mergeChanges } from '../../../base/values/merge.ts';
import { withAgentRefresh } from './agent-actions.ts';
import { joinArguments, splitArguments } from './arguments.ts';
import { DraftTest } from './DraftTest.tsx';
import { VariablesEditor } from './VariablesEditor.tsx';
import { findVariablesError, toVariableRows, toVariables } from './variables.ts';

const { createCustomAgent, getManagedAgents, updateCustomAgent } = ipcBridge.acpConversation;

const FIELDS = [
  { name: 'name', label: 'settings.agentDisplayName', placeholder: 'settings.agentNamePlaceholder' },
  {
    name: 'command',
    label: 'settings.commandLabel',
    placeholder: 'settings.commandPlaceholder',
    hint: 'settings.commandHelp',
  },
  { name: 'args', label: 'settings.argsLabel', placeholder: 'settings.argsPlaceholder', hint: 'settings.argsHelp' },
] as const;

interface CustomAgentDialogProps {
  /** Absent for a new agent. */
  agent?: ManagedAgent;
  onSaved(agent: ManagedAgent): void;
  onClosed(): void;
}

export function CustomAgentDialog({ agent, onSaved, onClosed }: CustomAgentDialogProps) {
  const { t } = useTranslation();
  const [texts, setTexts] = useState({
    name: agent?.name ?? '',
    command: agent?.command ?? '',
    args: joinArguments(agent?.args ?? []),
  });
  const [rows, setRows] = useState(() => toVariableRows(agent?.env));
  const name = texts.name.trim();
  const launch = { command: texts.command.trim(), args: splitArguments(texts.args), env: toVariables(rows) };
  const canLaunch = launch.command !== '' && !findVariablesError(rows);

  async function save(): Promise<boolean> {
    const request = agent ? update(agent) : createCustomAgent.invoke({ name, ...launch });
    onSaved(await withAgentRefresh(request));
    return true;
  }

  async function update(opened: ManagedAgent): Promise<ManagedAgent> {
    const { id } = opened;
    const stored = (await getManagedAgents.invoke()).find((agent) => agent.id === id) ?? opened;
    const changes = mergeChanges(launchOf(opened), launch, launchOf(stored));
    // The name that is shown may be a rewording of the stored one, so it is sent only when it was edited.
    return updateCustomAgent.invoke({ id, ...changes, ...(name !== opened.name && { name }) });
  }

  return (
    <FormDialog
      title={t(agent ? 'settings.editCustomAgent' : 'settings.addCustomAgentTitle')}
      subtitle={t('settings.agentManagement.customEmptyDescription')}
      saveText={t('settings.repair.saveAndTest')}
      failureTitle={t('settings.customAcpAgentSaveFailed')}
      canSave={canLaunch && name !== ''}
      onSave={save}
      onClosed={onClosed}
    >
      {FIELDS.map((field) => (
        <Field key={field.name} label={t(field.label)} hint={'hint' in field ? t(field.hint) : undefined}>
          {(control) => (
            <Input
              {...control}
              dir={field.name === 'name' ? undefined : 'ltr'}
              value={texts[field.name]}
              placeholder={t(field.placeholder)}
              onChange={({ target }) => setTexts({ ...texts, [field.name]: target.value })}
            />
          )}
        </Field>
      ))}
      <VariablesEditor rows={rows} onChange={setRows} />
      {/* The key drops an outcome as soon as it no longer speaks of what the form holds. */}
      <DraftTest
        key={JSON.stringify(launch)}
        name={name || launch.command}
        draft={{ id: agent?.id, ...launch }}
        isDisabled={!canLaunch}
      />
    </FormDialog>
  );
}

function launchOf({ command = '', args = [], env = {} }: ManagedAgent) {
  return { command, args, env };
}
