/*
 * Picks the buttons of the update dialog from `state.status`, with one branch for each status and
 * nothing at all while a download runs. Clicks only call the handlers in `actions`; the status
 * changes elsewhere and comes back through `state`. A failed installer gets its own component,
 * because its report needs the feedback hook and the marker.
 */
import { useTranslation } from 'react-i18next';
import type { InstallerLastFailureMarker } from '../../../../common/records/update.ts';
import { Button } from '../../../base/kit/index.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { logOpeningFailure, useFeedback } from '../../feedback/use-feedback.ts';
import type { UpdateActions } from '../controller.ts';
import type { UpdateModalState } from '../state.ts';

export function UpdateButtons({ state, actions }: { state: UpdateModalState; actions: UpdateActions }) {
  const { t } = useTranslation();
  // The card comes by itself, where the button that sends a message may be. One of these restarts the application.
  const armed = useArmed(state.status);
  // Built once, since five statuses use it: alone where there is nothing to start, and beside the
  // primary button for an offer or a finished download.
  const later = <Button onClick={actions.dismiss}>{t('update.later')}</Button>;
  // Handlers passed through here are wrapped by `armed`, unlike those of the plain buttons. An
  // action with lasting results, such as the restart, belongs here.
  const primary = (label: string, onClick: () => void) => (
    <Button type="primary" {...armed(onClick)}>
      {label}
    </Button>
  );

  switch (state.status) {
    case 'idle':
    case 'checking':
    case 'upToDate':
      return later;
    case 'available':
      return (
        <>
          {later}
          {primary(t('update.downloadButton'), actions.startDownload)}
        </>
      );
    case 'downloading':
      return null;
    case 'downloaded':
      return (
        <>
          {later}
          {primary(t('update.restartNow'), actions.quitAndInstall)}
        </>
      );
    case 'preparing-install':
      return (
        <Button type="primary" loading disabled>
          {t('update.preparingInstall')}
        </Button>
      );
    // The link to the release appears only when an address is known; an empty `releasePageUrl`
    // renders as nothing.
    case 'error':
      return (
        <>
          <Button onClick={actions.checkForUpdates}>{t('common.retry')}</Button>
          {state.releasePageUrl && primary(t('update.goToRelease'), actions.openReleasePage)}
        </>
      );
    case 'installer-last-failure':
      return <InstallerFailureButtons marker={state.installerLastFailure} actions={actions} />;
  }
}

function InstallerFailureButtons({ marker, actions }: { marker?: InstallerLastFailureMarker; actions: UpdateActions }) {
  const { t } = useTranslation();
  const { openFeedback } = useFeedback();

  // The marker may be undefined and is sent as it is. The promise is not awaited, so the `catch`
  // keeps a failed opening from becoming an unhandled rejection.
  function diagnose(): void {
    openFeedback({
      module: 'installer-update',
      autoScreenshot: true,
      tags: { kind: 'app-cannot-be-closed', message: 'installer-last-failure' },
      extra: { installerLastFailure: marker },
    }).catch(logOpeningFailure);
  }

  return (
    <>
      <Button onClick={actions.checkForUpdates}>{t('update.installerLastFailure.retryUpdate')}</Button>
      {marker?.logPath && (
        <Button onClick={actions.viewInstallerLastFailureLog}>{t('update.installerLastFailure.viewLog')}</Button>
      )}
      <Button type="primary" onClick={diagnose}>
        {t('settings.oneClickFeedback')}
      </Button>
    </>
  );
}
