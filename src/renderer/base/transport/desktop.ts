/*
 * Carries events between the page's bridge and the desktop host: outgoing ones as name and data,
 * incoming ones as JSON text.
 */
import type { BridgeTransport } from '../../../common/bridge/bridge.ts';
import { isBridgeEvent } from '../../../common/bridge/protocol.ts';
import type { HostApi } from '../../../common/host-interface.ts';
import { parseJson } from '../../../common/values.ts';

export function createDesktopTransport(hostApi: HostApi): BridgeTransport {
  return {
    emit: (name, data) => hostApi.emit(name, data),
    on(local) {
      hostApi.on(({ value }) => {
        const event = parseJson(value);
        // Text that parses to anything but an event is dropped with a warning and never reaches
        // the bridge.
        if (isBridgeEvent(event)) local.emit(event.name, event.data);
        else console.warn('JSON parsing error:', 'the host sent something that is not an event');
      });
    },
  };
}
