import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';

const KEY = 'former-history';

/** An empty list of chats would look as if the person's history were gone. Stays until it is closed. */
export function FormerHistoryNotice() {
  useEffect(() => {
    if (!isDesktopApp()) return;
    void ipcBridge.application.getFailedUpgrade.invoke().then((file) => {
      if (!file) return;
      const [title, description] = ['title', 'description'].map((name) =>
        i18n.t(`common.formerHistory.${name}`, { file }),
      );
      notice.warning({ key: KEY, title, description, duration: 0 });
    });
    return () => notice.close(KEY);
  }, []);
  return null;
}
