import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { createStore, useStore } from '../../../base/react/store.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';

const { channel, realtime } = ipcBridge;

export type ChannelActions = Pick<ReturnType<typeof createChannelStatuses>, 'enable' | 'disable'>;

/** The backend's plugins by type, and the two things that can be asked of one. */
export function useChannelStatuses() {
  const [{ store, follow, ...actions }] = useState(createChannelStatuses);
  useEffect(follow, [follow]);
  return { statuses: useStore(store), actions };
}

function createChannelStatuses() {
  const store = createStore<Record<string, ChannelPluginStatus>>({});

  async function refreshChannelStatuses(): Promise<void> {
    try {
      store.set(Object.fromEntries((await channel.getPluginStatus.invoke()).map((status) => [status.type, status])));
    } catch (error) {
      console.error('[ChannelSettings] Failed to load plugin status:', error);
    }
  }

  function take({ status }: { status: ChannelPluginStatus }): void {
    const extensionMeta = status.extensionMeta ?? store.get()[status.type]?.extensionMeta;
    store.update((statuses) => ({ ...statuses, [status.type]: { ...status, extensionMeta } }));
  }

  function follow(): () => void {
    const removers = [channel.pluginStatusChanged.on(take), realtime.reconnected.on(refreshChannelStatuses)];
    void refreshChannelStatuses();
    return () => {
      for (const remove of removers) remove();
    };
  }

  /** Tells the person what came of it, answers whether it was done, and never rejects. */
  async function report(request: Promise<void>, successKey: string): Promise<boolean> {
    try {
      await request;
      toast.success(i18n.t(successKey));
      await refreshChannelStatuses();
      return true;
    } catch (error) {
      toast.error(getErrorMessage(error) || i18n.t('settings.assistant.enableFailed'));
      return false;
    }
  }

  return {
    store,
    follow,
    enable: (plugin_id: string, config: Record<string, unknown>, successKey: string) =>
      report(channel.enablePlugin.invoke({ plugin_id, config }), successKey),
    disable: (plugin_id: string, successKey: string) => report(channel.disablePlugin.invoke({ plugin_id }), successKey),
  };
}
