import { httpPost } from '../backend-client/descriptors.ts';
import { bridge } from '../bridge/bridge.ts';

const { buildProvider, buildEmitter } = bridge;

export interface WebUiServer {
  port: number;
  allowRemote: boolean;
  localUrl: string;
  networkUrl?: string;
  lanIP?: string;
  initialPassword?: string;
}

export const webui = {
  createPairing: buildProvider<Record<string, unknown> | null>('webui.create-pairing'),
  getStatus: buildProvider<WebUiServer & { running: boolean; adminUsername: string }>('webui.get-status'),
  start: buildProvider<WebUiServer & { error?: string }, { port?: number; allowRemote?: boolean }>('webui.start'),
  stop: buildProvider('webui.stop'),
  statusChanged: buildEmitter<Partial<WebUiServer> & { running: boolean }>('webui.status-changed'),
  changePassword: httpPost<unknown, { newPassword: string }>('/api/webui/change-password', ({ newPassword }) => ({
    new_password: newPassword,
  })),
  changeUsername: httpPost<{ username: string }, { newUsername: string }>(
    '/api/webui/change-username',
    ({ newUsername }) => ({ new_username: newUsername }),
  ),
  resetPassword: httpPost<{ new_password: string }>('/api/webui/reset-password'),
  generateQRToken: httpPost<{ token: string; expires_at_ms: number }>('/api/webui/generate-qr-token'),
};
