import { REALTIME_CONNECTED_EVENT, wsEmitter } from '../../../common/backend-client/realtime.ts';
import type { FsMonitorProtocol } from '../../../common/records/explorer.ts';
import type { Notice } from '../../../common/topic-protocol.ts';
import { createRealtimeTopicTransport, MonitorRpcClient, type MonitorTransport } from '../monitor/rpc-client.ts';

interface FsListener {
  onNotice(notice: Notice<FsMonitorProtocol>): void;
  /** The backend knows nothing of this socket: it is the first, or follows one that was lost. */
  onConnected?(isAfterLoss: boolean): void;
}

export type FsTopic = ReturnType<typeof createFsTopic>;

/** The window's one client of the topic "fs", which the explorer, the search and the preview share. */
export const fsTopic = createFsTopic(createRealtimeTopicTransport('fs'));
export const getFsMonitorClient = fsTopic.getClient;

export function createFsTopic(transport: MonitorTransport) {
  const listeners: FsListener[] = [];
  let client: MonitorRpcClient<FsMonitorProtocol> | undefined;

  function routeFsNotification(notice: Notice<FsMonitorProtocol>): void {
    for (const listener of listeners) listener.onNotice(notice);
  }

  function tellConnected(isAfterLoss: boolean): void {
    for (const listener of listeners) listener.onConnected?.(isAfterLoss);
  }

  return {
    listen: (listener: FsListener) => void listeners.push(listener),

    /** Made at first use, since it opens the socket. */
    getClient(): MonitorRpcClient<FsMonitorProtocol> {
      if (client) return client;
      wsEmitter(REALTIME_CONNECTED_EVENT).on(() => tellConnected(false));
      client = new MonitorRpcClient(transport, routeFsNotification, () => tellConnected(true));
      return client;
    },
  };
}
