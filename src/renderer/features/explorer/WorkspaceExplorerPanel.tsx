/*
 * Shows a project's folders in a side panel with two tabs, the file tree with its search and the
 * source control changes. The project record supplies the roots, and its `reload` is passed on to
 * the actions that may change them. `Panel` creates the node operations for the tree and the
 * search; one that needs a name sets `nameRequest`, which opens the dialog until it is closed.
 * Collapsing, remounting and revealing go through `explorerStore`, not through the panel's own
 * state.
 */
import { CopyMinus, FolderPlus, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../common/records/conversation.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { useCurrentConversationId } from '../../state/conversations/current-conversation.ts';
import { useEventBusListener } from '../../state/events/event-bus.ts';
import { broadcastWorkspaceHasFiles } from '../../state/events/workspace-events.ts';
import { useProjectRecord } from '../../state/projects/project-record.ts';
import { refreshScm, ScmPanel } from '../source-control/ScmPanel.tsx';
import { attachChosenFolder } from './panel/attach-folder.ts';
import { ExplorerNameDialog } from './panel/ExplorerNameDialog.tsx';
import { ExplorerSearch } from './panel/ExplorerSearch.tsx';
import styles from './panel/panel.module.css';
import { ExplorerTree } from './tree/ExplorerTree.tsx';
import { createNodeOperations, type NameRequest } from './tree/operations.ts';
import { explorerStore } from './tree/store.ts';
import { WorkspaceOpenButton } from './WorkspaceOpenButton.tsx';

/**
 * Each name is also the end of a translation key, such as `conversation.explorer.tabs.files`, so a
 * new tab needs its text there.
 */
const TABS = ['files', 'changes'] as const;

export function ConversationWorkspacePanel({ conversation }: { conversation: Pick<Conversation, 'project_id'> }) {
  return conversation.project_id ? <WorkspaceExplorerPanel projectId={conversation.project_id} /> : <div />;
}

/** The side panel of a project: its files, and their changes. */
export function WorkspaceExplorerPanel({ projectId }: { projectId: string }) {
  // The key gives each project a new `Panel`, so the chosen tab, the busy sign and an open name
  // dialog do not carry over to the next project.
  return <Panel key={projectId} projectId={projectId} />;
}

function Panel({ projectId }: { projectId: string }) {
  const { t } = useTranslation();
  const { project, roots, searchRoots, peNames, error, reload } = useProjectRecord(projectId);
  // The files are only hidden on the other tab, so the tree and a search stay mounted; the changes
  // are mounted anew on each visit.
  const [tab, setTab] = useState<(typeof TABS)[number]>('files');
  const [isRefreshing, setRefreshing] = useState(false);
  const [nameRequest, askName] = useState<NameRequest>();
  const conversationId = useCurrentConversationId();
  const operations = createNodeOperations({ projectId, conversationId, askName, reloadProject: reload });
  const { onAddToChat } = operations;
  const workspacePeId = project?.explorer.workspace_pe_id;
  // Undefined until the project is loaded, or when no entry has the workspace's id; the open
  // button is then left out.
  const workspacePath = project?.explorer.entries.find(({ pe_id }) => pe_id === workspacePeId)?.display_path;

  // An empty project is reported too, as `false`. The effect has to stand above the early return
  // below, since hooks must run on every render.
  useEffect(() => {
    if (project) broadcastWorkspaceHasFiles(project.explorer.entries.length > 0, undefined, false);
  }, [project]);

  // `allSettled` lets the roots remount even when the reload fails, and its promise does not
  // reject. The roots are those of this render, not those the reload brings.
  const refreshFiles = () =>
    Promise.allSettled([reload(), ...roots.map(({ pe_id }) => explorerStore.remountExplorerRoot(pe_id))]);
  // Both events refresh the files whichever tab is shown, and without the busy sign.
  useEventBusListener('acp.workspace.refresh', refreshFiles);
  useEventBusListener('kestrix.workspace.refresh', refreshFiles);

  async function refresh(): Promise<void> {
    setRefreshing(true);
    await (tab === 'files' ? refreshFiles() : refreshScm());
    setRefreshing(false);
  }

  // An error is shown only while there is no project; with one at hand the panel stays up.
  if (!project) return error ? <FailedState error={error} onRetry={reload} /> : <LoadingState />;
  return (
    <div className={styles.panel} data-testid="workspace-explorer">
      <div className={styles.header}>
        <div className={styles.tabs} role="tablist">
          {TABS.map((name) => (
            <button
              key={name}
              type="button"
              role="tab"
              aria-selected={name === tab}
              className={styles.tab}
              onClick={() => setTab(name)}
            >
              {t(`conversation.explorer.tabs.${name}`)}
            </button>
          ))}
        </div>
        <div className={styles.tools}>
          <IconButton
            icon={FolderPlus}
            size="small"
            label={t('conversation.explorer.addFolder')}
            onClick={() => void attachChosenFolder(projectId, reload)}
          />
          {workspacePath && <WorkspaceOpenButton workspacePath={workspacePath} isTemporary={false} />}
          <IconButton
            icon={RefreshCw}
            size="small"
            label={t(tab === 'files' ? 'conversation.explorer.refreshFiles' : 'conversation.explorer.refreshChanges')}
            isBusy={isRefreshing}
            onClick={() => void refresh()}
          />
          {tab === 'files' && (
            <IconButton
              icon={CopyMinus}
              size="small"
              label={t('conversation.explorer.collapseAll')}
              onClick={explorerStore.collapseAllExplorer}
            />
          )}
        </div>
      </div>
      <div className={styles.body} hidden={tab !== 'files'}>
        <ExplorerSearch
          roots={searchRoots}
          peNames={peNames}
          onRevealHit={explorerStore.showItem}
          onAddHit={onAddToChat && ((hit) => onAddToChat({ ...hit, isFile: true }))}
        >
          <ExplorerTree {...{ projectId, roots, workspacePeId, operations }} />
        </ExplorerSearch>
      </div>
      {tab === 'changes' && <ScmPanel projectId={projectId} />}
      {nameRequest && <ExplorerNameDialog request={nameRequest} onClosed={() => askName(undefined)} />}
    </div>
  );
}
