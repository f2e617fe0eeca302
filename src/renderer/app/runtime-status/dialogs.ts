import { DOWNLOAD_FAILED, type RuntimeStatus } from '../../../common/records/application.ts';
import { type DialogHandle, dialog } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { captureErrorMessage } from '../reporting/error-reporting.ts';
import { STARTUP_TEXTS } from '../startup/failures.ts';
import { openStartupDialog } from '../startup/startup-dialog.tsx';
import { createRuntimeIntegrityTracker, getRuntimeResourceLabel, isIntegrityFailure } from './tracker.ts';

export type RuntimeStatusDialogs = ReturnType<typeof startRuntimeStatusDialogs>;

export function startRuntimeStatusDialogs() {
  const opened: DialogHandle[] = [];
  const describe = (key: string, event: RuntimeStatus) =>
    i18n.t(key, { resource: getRuntimeResourceLabel(event, (label) => i18n.t(label)) });

  const tracker = createRuntimeIntegrityTracker({
    showDialog(event) {
      const handle = openStartupDialog(
        describe(`${STARTUP_TEXTS}.incompleteInstallation.runtimeComponentDescription`, event),
      );
      opened.push(handle);
      return { close: handle.destroy };
    },
    report: reportRuntimeIntegrityFailure,
  });
  addEventListener('beforeunload', tracker.flushPending);

  return {
    handleStatus(event: RuntimeStatus): void {
      tracker.handleStatus(event);
      if (event.phase !== 'failed' || isIntegrityFailure(event) || event.failure_kind === DOWNLOAD_FAILED) return;
      const content = describe('settings.runtimeStatus.failedUnknown', event);
      opened.push(dialog.error({ title: i18n.t('common.error'), content, okText: i18n.t('common.confirm') }));
    },
    stop(): void {
      removeEventListener('beforeunload', tracker.flushPending);
      tracker.flushPending();
      tracker.dispose();
      for (const handle of opened) handle.destroy();
    },
  };
}

function reportRuntimeIntegrityFailure({
  failure_kind = 'unknown',
  resource,
  resource_id = '',
  scope,
}: RuntimeStatus): void {
  captureErrorMessage('runtime-installation-integrity-failure', {
    'kestui.installation_integrity': failure_kind,
    'kestui.runtime_resource': resource,
    'kestui.runtime_resource_id': resource_id,
    'kestui.runtime_scope': scope.kind,
  });
}
