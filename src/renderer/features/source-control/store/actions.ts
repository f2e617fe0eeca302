/*
 * Holds the shared source control store and the way in for actions on files. A request is first
 * reduced to the resources that can be acted on; stage and unstage then run at once, while a
 * discard runs from the dialog's OK button.
 */
import { onSignOut } from '../../../base/auth/session.ts';
import { dialog } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { createRealtimeTopicTransport } from '../../../state/monitor/rpc-client.ts';
import type { ScmActionRequest } from './outcome.ts';
import { isActionableResource, isUntrackedResource } from './resources.ts';
import { createScmStore } from './store.ts';

/** The window's one store and client of the topic "scm", made when the panel is first loaded. */
export const scmStore = createScmStore(createRealtimeTopicTransport('scm'));
// Dropping the project unsubscribes its repositories and empties the view, so nothing of it stays
// on screen for the next account.
onSignOut(() => scmStore.setScmProject(null));

export function actionText(key: string, values: Record<string, unknown> = {}): string {
  return i18n.t(`conversation.explorer.scm.actions.${key}`, values);
}

/** A discard asks first, also when it is tried again. */
export function requestScmAction({ action, repoId, resources: chosen }: ScmActionRequest): void {
  // Conflicted files and those in an unknown state are dropped. If none remain, nothing happens,
  // not even a question.
  const resources = chosen.filter(isActionableResource);
  const execute = () => void scmStore.runScmAction({ action, repoId, resources });
  if (resources.length === 0) return;
  if (action !== 'discard') {
    execute();
    return;
  }
  // Told apart because the question names them apart. Of 5 files with 2 untracked, the text gets 3
  // tracked and 2 untracked.
  const untracked = resources.filter(isUntrackedResource).length;
  dialog.confirm({
    title: actionText('confirmDiscardTitle'),
    content: describeDiscard(resources.length - untracked, untracked),
    okText: actionText('discardConfirmButton'),
    cancelText: i18n.t('common.cancel'),
    okButtonProps: { danger: true },
    onOk: execute,
  });
}

function describeDiscard(tracked: number, untracked: number): string {
  if (tracked > 0 && untracked > 0) return actionText('confirmDiscardMixed', { tracked, untracked });
  // One of the two counts is zero here, so the sum is the count of the other.
  return actionText(tracked > 0 ? 'confirmDiscardTracked' : 'confirmDiscardUntracked', { count: tracked + untracked });
}
