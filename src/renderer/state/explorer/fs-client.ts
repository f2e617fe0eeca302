import { REALTIME_CONNECTED_EVENT, wsEmitter } from '../../../common/backend-client/realtime.ts';
import type { FsMonitorProtocol } from '../../../common/records/explorer.ts';
import type { Notice } from '../../../common/topic-protocol.ts';
import { createRealtimeTopicTransport, MonitorRpcClient } from '../monitor/rpc-client.ts';

export type FsMonitorClient = MonitorRpcClient<FsMonitorProtocol>;

interface FsListener {
  onNotice(notice: Notice<FsMonitorProtocol>): void;
  /** The backend knows nothing of this socket: it is the first, or follows one that was lost. */
  onConnected?(isAfterLoss: boolean): void;
}

/** What the users of the topic "fs" share. */
export interface FsTopic {
  getClient(): FsMonitorClient;
  listen(listener: FsListener): void;
}

const listeners: FsListener[] = [];
let client: FsMonitorClient | undefined;

export const fsTopic: FsTopic = { getClient: getFsMonitorClient, listen: (listener) => void listeners.push(listener) };

/** The window's one client of the topic "fs", made at first use. */
export function getFsMonitorClient(): FsMonitorClient {
  if (client) return client;
  wsEmitter(REALTIME_CONNECTED_EVENT).on(() => tellConnected(false));
  client = new MonitorRpcClient(createRealtimeTopicTransport('fs'), routeFsNotification, () => tellConnected(true));
  return client;
}

function routeFsNotification(notice: Notice<FsMonitorProtocol>): void {
  for (const listener of listeners) listener.onNotice(notice);
}

function tellConnected(isAfterLoss: boolean): void {
  for (const listener of listeners) listener.onConnected?.(isAfterLoss);
}
