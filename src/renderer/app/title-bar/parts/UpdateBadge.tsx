/*
 * Shows a button while an update has something to tell. A click just sends a page event; the
 * update window is opened by whoever listens.
 */
import { CircleArrowUp } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { dispatchPageEvent } from '../../../base/platform/page-events.ts';
import { getUpdateBadgeState, subscribeUpdateBadgeState } from '../../../state/updates/update-badge.ts';

export function UpdateBadge() {
  const { t } = useTranslation();
  // React compares snapshots by identity, so `getUpdateBadgeState` must return the same object
  // until the state really changes.
  const { status, version } = useSyncExternalStore(subscribeUpdateBadgeState, getUpdateBadgeState);
  if (status === 'idle') return null;
  return (
    <Button
      size="small"
      shape="round"
      icon={<CircleArrowUp aria-hidden />}
      title={version || t('update.badgeLabel')}
      onClick={() => dispatchPageEvent('kestui-open-update-modal', { source: 'menu' })}
    >
      {t('update.badgeLabel')}
    </Button>
  );
}
