import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { AgentConnectionTest, UnsavedAgent } from '../../../../common/records/agent.ts';
import { reveal } from '../../../base/forms/FormDialog.tsx';
import { FailureDetail } from '../../../base/forms/Status.tsx';
import { Alert, Button } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { describeDraftTest } from './agent-status.ts';

interface DraftTestProps {
  name: string;
  draft: UnsavedAgent;
  isDisabled: boolean;
}

/** Starts the agent in the form, without saving it. */
export function DraftTest({ name, draft, isDisabled }: DraftTestProps) {
  const { t } = useTranslation();
  const [outcome, setOutcome] = useState<AgentConnectionTest | 'running'>();
  const isRunning = outcome === 'running';

  async function test(): Promise<void> {
    setOutcome('running');
    try {
      setOutcome(await ipcBridge.acpConversation.testCustomAgent.invoke(draft));
    } catch (error) {
      setOutcome({ success: false, error: getErrorMessage(error) });
    }
  }

  return (
    <>
      <Button disabled={isDisabled} loading={isRunning} onClick={test}>
        {t(isRunning ? 'settings.testConnectionTesting' : 'settings.testConnectionBtn')}
      </Button>
      {outcome && !isRunning && (
        <div ref={reveal}>
          <Alert
            {...describeDraftTest(outcome, name)}
            description={outcome.error && <FailureDetail text={outcome.error} />}
          />
        </div>
      )}
    </>
  );
}
