import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { FailureDetail, Status } from '../../../base/forms/Status.tsx';
import { Button, Switch } from '../../../base/kit/index.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import styles from './AgentRow.module.css';
import { type AgentTests, withAgentRefresh } from './agent-actions.ts';
import { adviseOn, describeStatus } from './agent-status.ts';

interface AgentRowProps {
  agent: ManagedAgent;
  tests: AgentTests;
  /** The buttons that change the agent. */
  children: ReactNode;
}

export function AgentRow({ agent, tests, children }: AgentRowProps) {
  const { t, i18n } = useTranslation();
  const name = agent.name_i18n?.[i18n.language] ?? agent.name;
  const { tone, label } = describeStatus(agent);
  const test = tests.states[agent.id];
  // The user's own agent can be tested all the same, to learn what is wrong with its command.
  const isAbsent = agent.status === 'missing' && agent.backend !== 'custom';
  const failure = agent.enabled && test !== 'running' ? (test ?? agent.last_failure) : undefined;

  function setEnabled(enabled: boolean): void {
    withAgentRefresh(ipcBridge.acpConversation.setAgentEnabled.invoke({ id: agent.id, enabled })).catch(toastFailure());
  }

  return (
    <li className={styles.row} aria-label={name} data-absent={isAbsent || undefined}>
      <div className={styles.identity}>
        <span className={styles.logo}>
          <AssistantAvatar
            assistant={{ avatar: agent.avatar ?? agent.icon }}
            shape="bare"
            imageFit="contain"
            size={24}
          />
        </span>
        <div className={styles.text}>
          <EllipsisText className={styles.name}>{name}</EllipsisText>
          <Status tone={tone}>{t(label)}</Status>
        </div>
      </div>
      <div className={styles.actions}>
        {!isAbsent && (
          <Button size="small" disabled={!agent.enabled} loading={test === 'running'} onClick={() => tests.run(agent)}>
            {t('settings.agentManagement.testConnection')}
          </Button>
        )}
        {children}
        <Switch
          aria-label={name}
          checked={agent.enabled && !isAbsent}
          disabled={isAbsent && agent.enabled}
          onChange={setEnabled}
        />
      </div>
      {failure && (
        <div className={styles.failure} role="status">
          <p>{adviseOn(failure, name)}</p>
          {failure.error && <FailureDetail text={failure.error} />}
        </div>
      )}
    </li>
  );
}
