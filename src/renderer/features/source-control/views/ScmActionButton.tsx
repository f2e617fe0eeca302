/*
 * Draws one icon button for a source-control action and passes the request on to the action store
 * when clicked. The action picks the icon and the label. The busy flag comes from the store, so
 * one running action disables all of these buttons at once.
 */
import { Minus, Plus, Undo2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { requestScmAction, scmStore } from '../store/actions.ts';
import type { ScmActionRequest } from '../store/outcome.ts';
import { isActionableResource } from '../store/resources.ts';

const ICONS = { stage: Plus, unstage: Minus, discard: Undo2 };

/** Not there when it would have nothing to act on. */
export function ScmActionButton({ isBulk = false, ...request }: ScmActionRequest & { isBulk?: boolean }) {
  const { t } = useTranslation();
  const isBusy = useStore(scmStore.view, ({ actionBusy }) => actionBusy);
  const { action, resources } = request;
  // Stays below the hooks: returning before them would change the hook order between renders.
  if (!resources.some(isActionableResource)) return null;
  // `isBulk` affects the label alone and is left out of the request: a bulk stage reads
  // `actions.stageAll`, a bulk discard still `actions.discard`.
  return (
    <IconButton
      icon={ICONS[action]}
      size="small"
      label={t(`conversation.explorer.scm.actions.${action}${isBulk && action !== 'discard' ? 'All' : ''}`)}
      disabled={isBusy}
      onClick={() => requestScmAction(request)}
    />
  );
}
