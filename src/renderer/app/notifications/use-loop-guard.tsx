import { useEffect } from 'react';
import useSWRImmutable from 'swr/immutable';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { Button, notice, toast } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { setCrossSessionMessageEnabled } from '../../state/settings/cross-session-setting.ts';
import { createLoopGuard, type LoopWarning, stopRunningTurn } from './loop-guard.ts';
import styles from './loop-warning.module.css';

/** Warns when two conversations seem to message each other without end. The desktop's local user has no id to give. */
export function useCrossSessionLoopGuard(signedInUserId: string | undefined): void {
  const { data: localUser } = useSWRImmutable(isDesktopApp() && !signedInUserId && 'auth.currentUser', () =>
    ipcBridge.auth.currentUser.invoke(),
  );
  const userId = signedInUserId ?? localUser?.id;

  useEffect(() => {
    const toWarning = createLoopGuard();
    return ipcBridge.sessionMessage.rateLimited.on((event) => {
      const warning = toWarning(event, userId);
      if (warning) showWarning(warning);
    });
  }, [userId]);
}

function showWarning({ id, from, to, conversationIds }: LoopWarning): void {
  function stopBoth(): void {
    notice.close(id);
    // A conversation that is gone or has just finished needs no stopping.
    void Promise.allSettled(conversationIds.map(stopRunningTurn));
  }

  function turnOff(): void {
    notice.close(id);
    setCrossSessionMessageEnabled(false).catch(() => toast.error(i18n.t('settings.crossSessionMessageUpdateFailed')));
  }

  notice.warning({
    key: id,
    duration: 0,
    title: i18n.t('conversation.crossSession.rateLimitedTitle'),
    description: i18n.t('conversation.crossSession.rateLimited', { from, to }),
    actions: (
      <div className={styles.actions}>
        <Button size="small" onClick={stopBoth}>
          {i18n.t('conversation.crossSession.stopBoth')}
        </Button>
        <Button size="small" type="primary" danger onClick={turnOff}>
          {i18n.t('conversation.crossSession.disableFeature')}
        </Button>
      </div>
    ),
  });
}
