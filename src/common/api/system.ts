/*
 * Gathers the calls and events for system settings, running tasks, the current user and the state
 * of the connection. Settings live in three places: the host answers those built with
 * `buildProvider`, the backend keeps the client settings that are read and written by key, and
 * `/api/settings` holds the language and cross-session messages. Several answers are reshaped with
 * `withResponseMap` before the caller sees them.
 */
import { CLIENT_SETTINGS_PATH } from '../backend-client/config-service.ts';
import { httpGet, httpPatch, httpPost, httpPut, type OpenParams } from '../backend-client/descriptors.ts';
import { uriQuery } from '../backend-client/path.ts';
import { REALTIME_RECONNECTED_EVENT, wsEmitter } from '../backend-client/realtime.ts';
import { bridge } from '../bridge/bridge.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import { conversation } from './conversation.ts';
import { backendEvent } from './emitters.ts';

/**
 * Taken off the object, so it is called without `this`.
 */
const { buildProvider } = bridge;

type Switch = { enabled: boolean };

/**
 * To add a client switch, give `httpGetClientSetting` and `putClientSwitch` the same key, or the
 * value written is not the one read back. `getCrossSessionMessageEnabled` differs from the other
 * getters: it answers an object with an optional field, not the bare value.
 */
export const systemSettings = {
  getCloseToTray: buildProvider<boolean>('system-settings:get-close-to-tray'),
  /** Known only while close-to-tray is on: some desktops have no tray. */
  hasTrayIcon: buildProvider<boolean>('system-settings:has-tray-icon'),
  setCloseToTray: buildProvider<void, Switch>('system-settings:set-close-to-tray'),
  getNotificationEnabled: httpGetClientSetting<boolean>('notificationEnabled'),
  setNotificationEnabled: putClientSwitch('notificationEnabled'),
  getCronNotificationEnabled: httpGetClientSetting<boolean>('cronNotificationEnabled'),
  setCronNotificationEnabled: putClientSwitch('cronNotificationEnabled'),
  getKeepAwake: httpGetClientSetting<boolean>('keepAwake'),
  setKeepAwake: putClientSwitch('keepAwake'),
  /** Whether the system lets the computer sleep although the switch is on. */
  isKeepAwakeRefused: buildProvider<boolean>('system-settings:is-keep-awake-refused'),
  getSaveUploadToWorkspace: httpGetClientSetting<boolean>('saveUploadToWorkspace'),
  setSaveUploadToWorkspace: putClientSwitch('saveUploadToWorkspace'),
  changeLanguage: httpPatch<void, { language: string }>('/api/settings'),
  clientChanged: backendEvent('system-settings:client-changed'),
  languageChanged: backendEvent('system-settings:language-changed'),
  getCrossSessionMessageEnabled: httpGet<{ cross_session_message_enabled?: boolean }>('/api/settings'),
  setCrossSessionMessageEnabled: httpPatch<void, Switch>('/api/settings', ({ enabled }) => ({
    cross_session_message_enabled: enabled,
  })),
  getPetEnabled: buildProvider<boolean>('system-settings:get-pet-enabled'),
  setPetEnabled: buildProvider<void, Switch>('system-settings:set-pet-enabled'),
  getPetSize: buildProvider<number>('system-settings:get-pet-size'),
  setPetSize: buildProvider<void, { size: number }>('system-settings:set-pet-size'),
  getPetDnd: buildProvider<boolean>('system-settings:get-pet-dnd'),
  setPetDnd: buildProvider<void, { dnd: boolean }>('system-settings:set-pet-dnd'),
  getPetConfirmEnabled: buildProvider<boolean>('system-settings:get-pet-confirm-enabled'),
  setPetConfirmEnabled: buildProvider<void, Switch>('system-settings:set-pet-confirm-enabled'),
  ensureNodeRuntime: httpPost<unknown, OpenParams>('/api/system/ensure-node-runtime'),
  ensureManagedAcpTool: httpPost<unknown, OpenParams>('/api/system/ensure-managed-acp-tool'),
};

/**
 * `success` is a constant added to the count and is not read from the answer: a count of 3 becomes
 * `{ success: true, count: 3 }`.
 */
export const task = {
  /** Cancels every running turn, and answers how many there were. */
  stopAll: withResponseMap(httpPost<{ count: number }>('/api/conversations/cancel-all'), ({ count }) => ({
    success: true,
    count,
  })),
  getRunningCount: withResponseMap(conversation.activeCount, (count) => ({ success: true, count })),
};

export const auth = {
  currentUser: httpGet<{ id: string }>('/api/system/current-user'),
};

export const runtime = {
  statusChanged: backendEvent('runtime.statusChanged'),
};

/**
 * Listens under the name that the realtime client exports as a constant, rather than through
 * `backendEvent`.
 */
export const realtime = {
  reconnected: wsEmitter<{ timestamp: number }>(REALTIME_RECONNECTED_EVENT),
};

/** Reads one client setting from the backend, past the window's cache. */
export function httpGetClientSetting<Value = unknown>(key: string) {
  // Answers undefined when the backend sends no settings or the key is not among them. That is not
  // the same as false, so the caller must choose the default.
  return withResponseMap(
    httpGet<Record<string, Value> | undefined>(CLIENT_SETTINGS_PATH + uriQuery({ keys: key })),
    (settings) => settings?.[key],
  );
}

function putClientSwitch(key: string) {
  // The key is computed, so each switch sends its own field only: for `keepAwake` the body is `{
  // keepAwake: true }`.
  return httpPut<void, Switch>(CLIENT_SETTINGS_PATH, ({ enabled }) => ({ [key]: enabled }));
}
