import { useEffect } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChannelIdentity } from '../../../../common/records/channel.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';

const { channel, realtime } = ipcBridge;

export type ChannelPairings = ReturnType<typeof useChannelPairings>;

/** Who asks to be let in on one platform, and who has been. */
export function useChannelPairings(platform: string) {
  const pending = useList('pending pairings', platform, channel.getPendingPairings.invoke);
  const users = useList('authorized users', platform, channel.getAuthorizedUsers.invoke);
  const [reloadPending, reloadUsers] = [pending.mutate, users.mutate];

  useEffect(() => {
    const reload = () => Promise.all([reloadPending(), reloadUsers()]);
    const removers = [
      channel.pairingRequested.on(({ platformType }) => platformType === platform && reloadPending()),
      channel.userAuthorized.on(({ platformType }) => platformType === platform && reload()),
      realtime.reconnected.on(reload),
    ];
    return () => {
      for (const remove of removers) remove();
    };
  }, [platform, reloadPending, reloadUsers]);

  async function act(request: Promise<void>, tone: 'success' | 'info', key: string): Promise<void> {
    try {
      await request;
      toast[tone](i18n.t(`settings.assistant.${key}`));
      await Promise.all([reloadPending(), reloadUsers()]);
    } catch (error) {
      toast.error(getErrorMessage(error));
    }
  }

  return {
    pending: pending.data ?? [],
    users: users.data ?? [],
    pendingLoading: pending.isValidating,
    usersLoading: users.isValidating,
    reloadPending: () => reloadPending(),
    reloadUsers: () => reloadUsers(),
    approve: (code: string) => act(channel.approvePairing.invoke({ code }), 'success', 'pairingApproved'),
    reject: (code: string) => act(channel.rejectPairing.invoke({ code }), 'info', 'pairingRejected'),
    revoke: (user_id: string) => act(channel.revokeUser.invoke({ user_id }), 'success', 'userRevoked'),
    copyCode: (code: string) =>
      copyText(code).then(
        () => toast.success(i18n.t('common.copySuccess')),
        () => toast.error(i18n.t('common.copyFailed')),
      ),
  };
}

export function minutesUntilExpiry(expiresAt: number): number {
  return Math.max(0, Math.ceil((expiresAt - Date.now()) / 60_000));
}

function useList<Item extends ChannelIdentity>(subject: string, platform: string, read: () => Promise<Item[]>) {
  return useSWR(
    ['channel', subject, platform],
    async () => (await read()).filter(({ platformType }) => platformType === platform),
    {
      onError: (error) => console.error(`[ChannelSettings] Failed to load ${subject}:`, error),
      dedupingInterval: 0,
    },
  );
}
