import { RotateCw } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, notice, toast } from '../kit/index.ts';
import { i18n } from '../language/i18n.ts';
import { CodeNotLoadedError } from '../react/fetch-code.ts';
import type { FailedViewProps } from '../react/lazy-view.ts';
import { IconButton } from './IconButton.tsx';
import { FailedState } from './states.tsx';

/** Stands where a view has failed. One that was opened on demand closes, and says why elsewhere. */
export function FailedView({ error, onRetry, onClose, isSmall }: FailedViewProps) {
  const { t } = useTranslation();
  // What a view has stumbled over may stand in the window's memory.
  const needsReload = !(error instanceof CodeNotLoadedError) || error.isPageOutdated;
  const action = { text: t(needsReload ? 'common.reload' : 'common.retry'), run: needsReload ? reload : onRetry };

  useEffect(() => {
    if (!onClose) return;
    tellViewFailure(error);
    onClose();
    onRetry();
  }, [error, onClose, onRetry]);

  if (onClose) return null;
  const reason = describe(error);
  if (isSmall)
    return <IconButton size="small" icon={RotateCw} label={`${reason} ${action.text}`} onClick={action.run} />;
  return <FailedState title={reason} retryText={action.text} onRetry={action.run} />;
}

/** For what was to open and didn't. */
export function tellViewFailure(error: unknown): void {
  const text = describe(error);
  if (!(error instanceof CodeNotLoadedError && error.isPageOutdated)) {
    toast.error(text);
    return;
  }
  // An installed page has no other button to reload it with.
  const actions = (
    <Button type="primary" onClick={reload}>
      {i18n.t('common.reload')}
    </Button>
  );
  notice.warning({ key: text, title: text, actions, duration: 0 });
}

function describe(error: unknown): string {
  if (!(error instanceof CodeNotLoadedError)) return i18n.t('common.viewFailed');
  return i18n.t(error.isPageOutdated ? 'common.pageOutdated' : 'common.viewNotLoaded');
}

function reload(): void {
  location.reload();
}
