/*
 * Describes the backend's calls and events for channels: plugins, pairings, users, sessions and
 * settings for each platform. Lists and events go through the same mappers, so a record that was
 * pushed has the same form as one that was fetched, and can take its place in a list. Parameters
 * are not mapped: they bear the backend's names already.
 */
import { httpGet, httpPost, httpPut, type OpenParams } from '../backend-client/descriptors.ts';
import { path } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type { ChannelPlatformSettings } from '../records/channel.ts';
import {
  fromApiAuthorizedUser,
  fromApiChannelSession,
  fromApiPairingRequest,
  fromApiPluginStatus,
} from './channel-mappers.ts';
import { mappedBackendEvent } from './emitters.ts';

type OfPlugin<Fields = unknown> = { plugin_id: string } & Fields;
type OfPlatform<Fields = unknown> = { platform: string } & Fields;

/**
 * The setters append to this address, so the platform enters the path in one place.
 */
const atSettings = ({ platform }: OfPlatform) => path`/api/channel/settings/${platform}`;

/**
 * The two setters of settings send the inner value alone: `{ platform: 'x', assistant: a }` puts
 * `a` to `/api/channel/settings/x/assistant`. The status event wraps its record beside a
 * `plugin_id`, so only `status` goes through the mapper and the id keeps its name.
 */
export const channel = {
  getPluginStatus: getList('/api/channel/plugins', fromApiPluginStatus),
  enablePlugin: httpPost<void, OfPlugin<{ config: OpenParams }>>('/api/channel/plugins/enable'),
  disablePlugin: httpPost<void, OfPlugin>('/api/channel/plugins/disable'),
  testPlugin: httpPost<
    { success: boolean; error?: string; bot_username?: string },
    OfPlugin<{ token: string; extra_config?: OpenParams }>
  >('/api/channel/plugins/test'),
  enterWeixinNumber: httpPost<void, { qrcode: string; number: string }>('/api/channel/weixin/login/number'),
  getPendingPairings: getList('/api/channel/pairings', fromApiPairingRequest),
  approvePairing: httpPost<void, { code: string }>('/api/channel/pairings/approve'),
  rejectPairing: httpPost<void, { code: string }>('/api/channel/pairings/reject'),
  getAuthorizedUsers: getList('/api/channel/users', fromApiAuthorizedUser),
  revokeUser: httpPost<void, { user_id: string }>('/api/channel/users/revoke'),
  getActiveSessions: getList('/api/channel/sessions', fromApiChannelSession),
  getPlatformSettings: httpGet<ChannelPlatformSettings, OfPlatform>(atSettings),
  setAssistantSetting: httpPut<void, OfPlatform<Pick<ChannelPlatformSettings, 'assistant'>>>(
    (params) => `${atSettings(params)}/assistant`,
    ({ assistant }) => assistant,
  ),
  setDefaultModelSetting: httpPut<void, OfPlatform<Pick<ChannelPlatformSettings, 'default_model'>>>(
    (params) => `${atSettings(params)}/default-model`,
    ({ default_model }) => default_model,
  ),
  syncChannelSettings: httpPost<void, OfPlatform>('/api/channel/settings/sync'),
  pairingRequested: mappedBackendEvent('channel.pairing-requested', fromApiPairingRequest),
  pluginStatusChanged: mappedBackendEvent('channel.plugin-status-changed', ({ plugin_id, status }) => ({
    plugin_id,
    status: fromApiPluginStatus(status),
  })),
  userAuthorized: mappedBackendEvent('channel.user-authorized', fromApiAuthorizedUser),
};

/**
 * Both types are inferred from `toItem`, so the mapper alone decides what the call expects and
 * what it gives. `map` also hands over the index and the list, which a mapper with a second
 * parameter would receive. An empty list stays empty.
 */
function getList<Raw, Item>(address: string, toItem: (raw: Raw) => Item) {
  return withResponseMap(httpGet<Raw[]>(address), (list) => list.map(toItem));
}
