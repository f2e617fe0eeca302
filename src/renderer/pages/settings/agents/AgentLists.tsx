import { Pencil, Plus, Settings2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { AgentOverrides, ManagedAgent } from '../../../../common/records/agent.ts';
import { confirmDelete, toastFailure } from '../../../base/forms/feedback.ts';
import { Section } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './AgentRow.module.css';
import { AgentRow } from './AgentRow.tsx';
import { type AgentTests, withAgentRefresh } from './agent-actions.ts';
import { CustomAgentDialog } from './CustomAgentDialog.tsx';
import { OverridesDialog } from './OverridesDialog.tsx';

const { getAgentOverrides, deleteCustomAgent } = ipcBridge.acpConversation;

interface ListProps {
  agents: ManagedAgent[];
  tests: AgentTests;
}

export function OfficialAgents({ agents, tests }: ListProps) {
  const { t } = useTranslation();
  const [editing, setEditing] = useState<{ agent: ManagedAgent; saved: AgentOverrides }>();

  // The dialog opens only with what is saved: an empty form would erase it.
  function configure(agent: ManagedAgent): void {
    const loading = getAgentOverrides.invoke({ id: agent.id });
    loading.then((saved) => setEditing({ agent, saved }), toastFailure('common.failed'));
  }

  return (
    <Section title={t('settings.agentManagement.officialAgents')}>
      <ul className={styles.list}>
        {agents.map((agent) => (
          <AgentRow key={agent.id} agent={agent} tests={tests}>
            <IconButton
              icon={Settings2}
              label={t('settings.agentManagement.configureConnection')}
              onClick={() => configure(agent)}
            />
          </AgentRow>
        ))}
      </ul>
      {editing && (
        <OverridesDialog {...editing} onSaved={() => tests.run(editing.agent)} onClosed={() => setEditing(undefined)} />
      )}
    </Section>
  );
}

export function CustomAgents({ agents, tests }: ListProps) {
  const { t } = useTranslation();
  const [editing, setEditing] = useState<{ agent?: ManagedAgent }>();

  function askToDelete({ id, name }: ManagedAgent): void {
    const remove = () => withAgentRefresh(deleteCustomAgent.invoke({ id }));
    confirmDelete({ name, question: t('settings.deleteCustomAgentConfirm'), remove });
  }

  return (
    <Section
      title={t('settings.agentManagement.customAgents')}
      description={agents.length === 0 ? t('settings.agentManagement.customEmpty') : undefined}
      action={
        <Button icon={<Plus size={16} />} onClick={() => setEditing({})}>
          {t('settings.agentManagement.addCustomAgent')}
        </Button>
      }
    >
      <ul className={styles.list}>
        {agents.map((agent) => (
          <AgentRow key={agent.id} agent={agent} tests={tests}>
            <IconButton icon={Pencil} label={t('settings.editCustomAgent')} onClick={() => setEditing({ agent })} />
            <IconButton
              icon={Trash2}
              label={t('settings.deleteCustomAgent')}
              isDanger
              onClick={() => askToDelete(agent)}
            />
          </AgentRow>
        ))}
      </ul>
      {editing && <CustomAgentDialog {...editing} onSaved={tests.run} onClosed={() => setEditing(undefined)} />}
    </Section>
  );
}
