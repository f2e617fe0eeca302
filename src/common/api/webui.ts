import { httpGet, httpPost } from '../backend-client/descriptors.ts';
import { bridge } from '../bridge/bridge.ts';
import type { BridgeEvent } from '../bridge/protocol.ts';
import { backendEvent } from './emitters.ts';

const { buildProvider, buildEmitter } = bridge;

/** Client settings, from which the host brings the server back at its next start. */
export const DESKTOP_WEBUI_ENABLED_KEY = 'webui.desktop.enabled';
export const DESKTOP_WEBUI_ALLOW_REMOTE_KEY = 'webui.desktop.allowRemote';
export const DESKTOP_WEBUI_PORT_KEY = 'webui.desktop.port';

export interface WebUiServer {
  port: number;
  allowRemote: boolean;
  localUrl: string;
  networkUrl?: string;
  lanIP?: string;
  initialPassword?: string;
}

export interface WebUIStatus extends WebUiServer {
  running: boolean;
  adminUsername: string;
}

/** Lets one browser in, once. */
export interface OneTimeCode {
  token: string;
  expires_at_ms: number;
}

export const webui = {
  createPairing: buildProvider<OneTimeCode | null>('webui.create-pairing'),
  getStatus: buildProvider<WebUIStatus>('webui.get-status'),
  start: buildProvider<WebUiServer & { error?: string }, { port?: number; allowRemote?: boolean }>('webui.start'),
  stop: buildProvider('webui.stop'),
  /** The port on which this start could not bring the server back, told once. */
  takeFailedRestore: buildProvider<number | null>('webui.take-failed-restore'),
  statusChanged: buildEmitter<Partial<WebUiServer> & { running: boolean }>('webui.status-changed'),
  changePassword: httpPost<unknown, { newPassword: string }>('/api/webui/change-password', ({ newPassword }) => ({
    new_password: newPassword,
  })),
  changeUsername: httpPost<{ username: string }, { newUsername: string }>(
    '/api/webui/change-username',
    ({ newUsername }) => ({ new_username: newUsername }),
  ),
  resetPassword: httpPost<{ new_password: string }>('/api/webui/reset-password'),
  generateQRToken: httpPost<OneTimeCode>('/api/webui/generate-qr-token'),
  qrTokenSpent: backendEvent('webui.qrTokenSpent'),
  getAdministrator: httpGet<{ username: string; is_password_generated: boolean }>('/api/webui/administrator'),
  /** Has the backend send an event of the host to the signed-in browsers. */
  broadcast: httpPost<void, BridgeEvent>('/api/webui/broadcast'),
};
