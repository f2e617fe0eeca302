import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';

const KEY = 'former-history';

/** An empty list of chats would look as if the person's history were gone. Stays until it is closed. */
export function FormerHistoryNotice() {
  useEffect(() => {
    const { application } = ipcBridge;
    const stopListening = application.importStopped.on(({ file }) => tell(file));
    application.getStoppedImport.invoke().then(
      ({ stopped_at }) => tell(stopped_at),
      () => {
        // The event still tells of it.
      },
    );
    void application.getFailedUpgrade.invoke().then(tell);
    return () => {
      stopListening();
      notice.close(KEY);
    };
  }, []);
  return null;
}

function tell(file: string | null): void {
  if (!file) return;
  const [title, description] = ['title', 'description'].map((name) => i18n.t(`common.formerHistory.${name}`, { file }));
  notice.warning({ key: KEY, title, description, duration: 0 });
}
