/*
 * Lists the agents in two groups, official and custom, and lets the person search for them again.
 * Both lists share one set of test outcomes, which a new search clears. Until the first data
 * arrives there is a skeleton, or the error with a retry.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { Button } from '../../base/kit/index.ts';
import { FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { useManagedAgentsQuery } from '../../state/agents/agent-runtime-catalog.ts';
import { CustomAgents, OfficialAgents } from './agents/AgentLists.tsx';
import { useAgentTests, withAgentRefresh } from './agents/agent-actions.ts';
import { groupAgents } from './agents/agent-status.ts';

/** The Agents page, which the settings open with. */
export function AccountSettings() {
  const { t } = useTranslation();
  const { data, error, mutate } = useManagedAgentsQuery();
  const tests = useAgentTests();
  const [isDetecting, setDetecting] = useState(false);
  // Undefined until there is data. Groups and error are tested apart, so a failed reload can show
  // its error above the lists already loaded.
  const groups = data && groupAgents(data);

  async function detect(): Promise<void> {
    setDetecting(true);
    tests.forgetOutcomes();
    // The failure is caught here, before the next line, so that the button stops loading in either
    // case.
    await withAgentRefresh(ipcBridge.acpConversation.refreshCustomAgents.invoke()).catch(toastFailure('common.failed'));
    setDetecting(false);
  }

  return (
    <SettingsPageWrapper
      title={t('settings.agents')}
      description={t('settings.agentManagement.localAgentsDescription')}
      actions={
        <Button icon={<RefreshCw size={16} />} loading={isDetecting} onClick={detect}>
          {t('common.refresh')}
        </Button>
      }
    >
      {Boolean(error) && <FailedState error={error} onRetry={() => mutate()} />}
      {!groups && !error && <Skeleton rows={8} />}
      {groups && (
        <>
          <OfficialAgents agents={groups.official} tests={tests} />
          <CustomAgents agents={groups.custom} tests={tests} />
        </>
      )}
    </SettingsPageWrapper>
  );
}
