import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';

const KEY = 'webui-off';

/** Somebody who relies on it may be far from this window when they miss it. Stays until it is closed. */
export function WebuiOffNotice() {
  useEffect(() => {
    void ipcBridge.webui.takeFailedRestore.invoke().then((port) => {
      if (port === null) return;
      const [title, description] = ['title', 'description'].map((name) =>
        i18n.t(`common.webuiOff.${name}`, { port, place: i18n.t('settings.webui') }),
      );
      notice.warning({ key: KEY, title, description, duration: 0 });
    });
  }, []);
  return null;
}
