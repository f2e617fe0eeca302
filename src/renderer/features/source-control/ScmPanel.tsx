/*
 * Shows the source control state of one project. On a change of `projectId` it points the shared
 * store and the stored arrangement at that project, then renders what the store's view holds: a
 * failure, a wait, an empty state or the sections of one repository. The store outlives the panel,
 * so unmounting ends neither the project nor its subscriptions.
 */
import { FolderGit2 } from 'lucide-react';
import { useEffect, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { SCM_ERROR_UNSUPPORTED } from '../../../common/records/source-control.ts';
import { RpcError } from '../../../common/topic-protocol.ts';
import { useStore } from '../../base/react/store.ts';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { scmStore } from './store/actions.ts';
import { setScmUiProject } from './store/ui-state.ts';
import { ScmReportBar } from './views/ScmReportBar.tsx';
import { ScmSections } from './views/ScmSections.tsx';
import { useDiffOpener } from './views/use-diff-opener.ts';

const KEYS = 'conversation.explorer.scm';

/** The repositories in a project's folders and their changed files. */
export function ScmPanel({ projectId }: { projectId: string }) {
  const { t } = useTranslation();
  const { loadState, error, repositories, statuses, selectedRepoId } = useStore(scmStore.view);
  const openDiff = useDiffOpener();

  // A layout effect runs before the browser paints, so the former project's files are not painted
  // under the new one. Both calls return early for the project they already have, so a remount
  // keeps the loaded data.
  useLayoutEffect(() => {
    scmStore.setScmProject(projectId);
    setScmUiProject(projectId);
  }, [projectId]);

  useEffect(() => {
    const refresh = () => void scmStore.refreshScmStatuses();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, []);

  // The store sets 'error' only while no listing has succeeded for this project; later failures
  // keep the list on screen.
  if (loadState === 'error') {
    const isGitMissing = error instanceof RpcError && error.code === SCM_ERROR_UNSUPPORTED;
    const reason = isGitMissing ? t(`${KEYS}.gitMissing`) : error;
    return <FailedState title={t(`${KEYS}.loadFailed`)} error={reason} onRetry={scmStore.refreshScmRepositories} />;
  }
  // Falls back to the first repository when nothing is selected.
  const repository = repositories.find(({ repo_id }) => repo_id === selectedRepoId) ?? repositories[0];
  // An empty list means "no repository" only once a listing has succeeded. Repositories that come
  // by notification are shown even before that.
  if (!repository && loadState !== 'ready') return <LoadingState text={t(`${KEYS}.loading`)} />;
  if (!repository) return <EmptyState icon={FolderGit2} text={t(`${KEYS}.notARepository`)} />;
  return (
    <>
      <ScmReportBar />
      <ScmSections
        repositories={repositories}
        repository={repository}
        status={statuses[repository.repo_id]}
        onOpen={(resource) => void openDiff(repository, resource)}
      />
    </>
  );
}

/** Never rejects. */
export async function refreshScm(): Promise<void> {
  // Both handle their own failures. The status refresh covers repositories already subscribed;
  // ones that the listing adds get their status by subscribing.
  await Promise.all([scmStore.refreshScmRepositories(), scmStore.refreshScmStatuses()]);
}
