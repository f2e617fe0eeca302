import type { BridgeTransport, LocalEmitter } from '../../../common/bridge/bridge.ts';
import {
  answerEventName,
  isProviderRequest,
  REMOTE_BRIDGE_NAMES,
  REMOTE_BRIDGE_PATH,
  REMOTE_FAILURE_ANSWER,
  requestedProvider,
} from '../../../common/bridge/protocol.ts';
import { isRecord } from '../../../common/values.ts';
import { createBridgeSocket } from './bridge-socket.ts';

/** The bridge of a page in an ordinary browser: a socket, and plain requests for what remote access allows. */
export function createBrowserTransport(): BridgeTransport & { reconnect(): void } {
  let local: LocalEmitter | undefined;
  const socket = createBridgeSocket(({ name, data }) => local?.emit(name, data));

  return {
    async emit(name, data) {
      const provider = requestedProvider(name) ?? '';
      if (globalThis.__orvelRemoteAccess && REMOTE_BRIDGE_NAMES.has(provider) && isProviderRequest(data)) {
        local?.emit(answerEventName(provider, data.id), await callRemotely(provider, data.data));
      } else {
        socket.send({ name, data });
      }
    },
    on(emitter) {
      local = emitter;
      socket.ensureConnection();
    },
    reconnect: socket.reconnect,
  };
}

async function callRemotely(name: string, data: unknown): Promise<unknown> {
  try {
    const response = await fetch(REMOTE_BRIDGE_PATH, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ name, data }),
    });
    const reply: unknown = response.ok && (await response.json());
    return isRecord(reply) ? reply.data : REMOTE_FAILURE_ANSWER;
  } catch {
    // These providers report their failures in the answer, and their callers look there.
    return REMOTE_FAILURE_ANSWER;
  }
}
