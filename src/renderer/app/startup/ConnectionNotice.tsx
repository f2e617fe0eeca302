import { useEffect } from 'react';
import {
  ensureWs,
  REALTIME_LOST_EVENT,
  REALTIME_RECONNECTED_EVENT,
  wsEmitter,
} from '../../../common/backend-client/realtime.ts';
import { fetchCurrentUser } from '../../base/auth/browser-source.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';

const KEY = 'connection-lost';
const RETRY_MS = 3_000;
/** A line that swallows everything gives no answer and no error. */
const ANSWER_MS = 10_000;

/** A page in a browser looks the same when its server has gone, and would wait for news without end. */
export function ConnectionNotice() {
  useEffect(() => {
    let loss = new AbortController();
    const close = () => {
      loss.abort();
      notice.close(KEY);
    };
    const stops = [
      wsEmitter(REALTIME_LOST_EVENT).on(() => {
        loss.abort();
        loss = new AbortController();
        void followLoss(loss.signal);
      }),
      wsEmitter(REALTIME_RECONNECTED_EVENT).on(close),
      close,
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return null;
}

/** Ends the wait for a server as soon as it answers. When only requests reach it, it isn't away, and says so. */
async function followLoss(signal: AbortSignal): Promise<void> {
  const say = (title: string) => notice.warning({ key: KEY, title, duration: 0 });
  let last: 'away' | 'there' | undefined;
  while (true) {
    const user = await fetchCurrentUser(AbortSignal.timeout(ANSWER_MS));
    const state = user === 'unreachable' ? 'away' : 'there';
    if (signal.aborted) return;
    if (state === 'there' && last === 'there') return say(i18n.t('common.newsBlocked'));
    if (state === 'there') ensureWs();
    else if (last !== 'away') say(i18n.t('common.connectionLost'));
    last = state;
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}
