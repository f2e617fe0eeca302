import { useEffect } from 'react';
import {
  REALTIME_CONNECTED_EVENT,
  REALTIME_LOST_EVENT,
  REALTIME_RECONNECTED_EVENT,
  wsEmitter,
} from '../../../common/backend-client/realtime.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';

const KEY = 'connection-lost';

/** A page in a browser looks the same when its server has gone, and would wait for news without end. */
export function ConnectionNotice() {
  useEffect(() => {
    const close = () => notice.close(KEY);
    const stops = [
      wsEmitter(REALTIME_LOST_EVENT).on(() =>
        notice.warning({ key: KEY, title: i18n.t('common.connectionLost'), duration: 0 }),
      ),
      wsEmitter(REALTIME_CONNECTED_EVENT).on(close),
      wsEmitter(REALTIME_RECONNECTED_EVENT).on(close),
      close,
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return null;
}
