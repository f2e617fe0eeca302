/*
 * Imports MCP servers that a chosen agent already has configured. A single Stage value drives the
 * dialog: choosing an agent, loading its servers, listing them, importing and done, with ways back
 * from the list and from a failure. Each change replaces the whole stage, so details of an earlier
 * step last only if they are passed on. Entries are split into those to import and those to skip
 * by comparing them with the existing names, once for the buttons and once for the list.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { AgentMcpServerEntry, McpServer } from '../../../../common/records/mcp.ts';
import { Button, Tooltip } from '../../../base/kit/index.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { KestSteps } from '../../../base/widgets/KestSteps.tsx';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import type { McpServerDraft } from '../../../state/mcp/records.ts';
import { describeDetected, ONE_CLICK_IMPORT_AGENTS, splitDetected, toDraft } from './detected-servers.ts';
import styles from './import.module.css';

/**
 * In the order of the numbers given to KestSteps: choosing is 0, done is 2, and loading, listed
 * and importing share 1.
 */
const STEP_KEYS = ['settings.mcpStepSelectAgent', 'settings.mcpStepFetchTools', 'settings.mcpStepImportSuccess'];

interface Props {
  existingServerNames: readonly string[];
  /** Answers the servers that were saved, and reports its own failure. */
  onBatchImport(drafts: McpServerDraft[]): Promise<McpServer[]>;
  /**
   * Called once the modal has closed, for the parent to unmount it.
   */
  onClosed(): void;
}

/**
 * A failure comes with the listed step and stands in place of the list. The names are set when the
 * import is done; their presence is how the list knows that it is.
 */
interface Stage {
  step: 'choosing' | 'loading' | 'listed' | 'importing' | 'done';
  detected?: AgentMcpServerEntry[];
  failure?: unknown;
  importedNames?: string[];
}

/** Open for as long as it is mounted. */
export function McpOneClickImportModal({ existingServerNames, onBatchImport, onClosed }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(true);
  const [backend, setBackend] = useState<string>(ONE_CLICK_IMPORT_AGENTS[0].backend);
  // The default covers the steps without a list, a failed reading and an agent without an entry,
  // so the code below can count on an array.
  const [{ step, detected = [], failure, importedNames }, setStage] = useState<Stage>({ step: 'choosing' });
  // Worked out anew at each drawing, so it follows existingServerNames if they change while the
  // dialog is open.
  const { toImport } = splitDetected(detected, existingServerNames);
  const close = () => setOpen(false);

  async function detect(): Promise<void> {
    // This object also serves as the mark of one request. If the user goes back and starts
    // another, the stage holds a different object, and the late answer of the first fails the
    // comparison below and is dropped.
    const loading: Stage = { step: 'loading' };
    setStage(loading);
    const found = await readDetected(backend);
    setStage((stage) => (stage === loading ? { step: 'listed', ...found } : stage));
  }

  async function importAll(): Promise<void> {
    // The detected servers are passed on, or the list would turn empty during the import.
    setStage({ step: 'importing', detected });
    const names = (await onBatchImport(toImport.map(toDraft))).map(({ name }) => name);
    // An empty answer means that nothing was saved. The list comes back with its import button, so
    // the user can try again.
    setStage(names.length > 0 ? { step: 'done', detected, importedNames: names } : { step: 'listed', detected });
  }

  // While loading, the import button is disabled because nothing is detected yet, but the user can
  // still go back. During the import going back is blocked, since the answer sets the stage
  // without checking whether it is still wanted.
  function renderButtons() {
    if (step === 'done') {
      return (
        <Button type="primary" onClick={close}>
          {t('settings.mcpConfirmButton')}
        </Button>
      );
    }
    return step === 'choosing' ? (
      <>
        <Button onClick={close}>{t('common.cancel')}</Button>
        <Button type="primary" onClick={() => void detect()}>
          {t('settings.mcpNextStep')}
        </Button>
      </>
    ) : (
      <>
        <Button disabled={step === 'importing'} onClick={() => setStage({ step: 'choosing' })}>
          {t('settings.mcpPrevStep')}
        </Button>
        <Button
          type="primary"
          disabled={toImport.length === 0}
          loading={step === 'importing'}
          onClick={() => void importAll()}
        >
          {t('settings.mcpImportButton')}
        </Button>
      </>
    );
  }

  return (
    <KestModal
      visible={isOpen}
      variant="standard"
      style={{ width: 680 }}
      header={{ title: t('settings.mcpOneKeyImport'), subtitle: t('settings.mcpImportDescription'), showClose: true }}
      footer={{ render: () => <div className={styles.buttons}>{renderButtons()}</div> }}
      onCancel={close}
      afterClose={onClosed}
    >
      <div className={styles.body}>
        <KestSteps
          size="small"
          current={step === 'choosing' ? 0 : step === 'done' ? 2 : 1}
          items={STEP_KEYS.map((key) => ({ title: t(key) }))}
        />
        <div className={styles.stage}>
          {step === 'choosing' ? (
            <KestSelect
              size="large"
              aria-label={t('settings.mcpSelectCLI')}
              value={backend}
              options={ONE_CLICK_IMPORT_AGENTS.map((agent) => ({ value: agent.backend, label: agent.name }))}
              onChange={setBackend}
            />
          ) : step === 'loading' ? (
            <LoadingState text={t('settings.mcpLoadingTools')} />
          ) : failure ? (
            <FailedState error={failure} onRetry={detect} />
          ) : (
            <DetectedList detected={detected} existingNames={existingServerNames} importedNames={importedNames} />
          )}
        </div>
      </div>
    </KestModal>
  );
}

interface DetectedListProps {
  detected: readonly AgentMcpServerEntry[];
  existingNames: readonly string[];
  importedNames: readonly string[] | undefined;
}

function DetectedList({ detected, ...names }: DetectedListProps) {
  const { t } = useTranslation();
  if (detected.length === 0) return <EmptyState text={t('settings.mcpNoServersFound')} />;
  // Entries to import are listed before the skipped ones, whatever their order in the agent's
  // configuration.
  const { toImport, skipped } = splitDetected(detected, names.existingNames);
  const isDone = names.importedNames !== undefined;
  // Before the import this counts what will be imported, afterwards what was saved; the rest of
  // the detected entries count as skipped. With 5 detected and 3 to import, 2 are skipped; if just
  // 2 of the 3 were saved, the badge then says 3.
  const count = (names.importedNames ?? toImport).length;
  return (
    <>
      <div className={styles.summary}>
        <p>
          {isDone
            ? t('settings.mcpImportedSuccess', { count })
            : t('settings.mcpToolsLoaded', { count: detected.length })}
        </p>
        <Badge tone={isDone ? 'success' : 'info'}>
          {t(isDone ? 'settings.mcpImportedCount' : 'settings.mcpWillImportCount', { count })}
        </Badge>
        <Badge>{t('settings.mcpSkippedCount', { count: detected.length - count })}</Badge>
      </div>
      <ul className={styles.detected}>
        {[...toImport, ...skipped].map((entry) => {
          // The key below is the entry's place in the detected list, which stays the same when an
          // entry moves between the two groups. It relies on splitDetected handing back the same
          // objects, as indexOf compares by identity.
          const { label, tone, reason } = describeDetected(entry, names, t);
          return (
            <li key={detected.indexOf(entry)}>
              <div className={styles.entry}>
                <EllipsisText>{entry.name}</EllipsisText>
                {entry.description && <EllipsisText className={styles.muted}>{entry.description}</EllipsisText>}
              </div>
              <Tooltip title={reason}>
                <Badge tone={tone}>{label}</Badge>
              </Tooltip>
            </li>
          );
        })}
      </ul>
    </>
  );
}

/**
 * Doesn't reject when the call fails: the error becomes part of the stage, where it is shown with
 * a retry.
 */
async function readDetected(backend: string): Promise<Pick<Stage, 'detected' | 'failure'>> {
  try {
    const configs = await ipcBridge.mcpService.getAgentMcpConfigs.invoke();
    // The call brings the configurations of the agents together, and the chosen one is picked
    // here. Without a match the list is undefined, which the dialog shows as no servers found and
    // not as a failure.
    return { detected: configs.find(({ source }) => source === backend)?.servers };
  } catch (failure) {
    console.error('Failed to import from CLI:', failure);
    return { failure };
  }
}
