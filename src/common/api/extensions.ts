/*
 * Describes the backend calls for extensions and for the hub they are installed from, with one
 * change event for each of the two groups. Plain lookups are GETs without parameters; calls that
 * need parameters are POSTs, even where they only ask for something, such as getPermissions.
 */
import { httpGet, httpPost, type OpenParams } from '../backend-client/descriptors.ts';
import type { McpServer } from '../records/mcp.ts';
import type { ThemeRecord } from '../records/theme.ts';
import { backendEvent } from './emitters.ts';

export interface ExtensionSettingsTab {
  id: string;
  label: string;
  /** The address of its page. */
  url: string;
}

/**
 * The type arguments describe the expected answers but check nothing at run time. Where the answer
 * is unknown, a caller has to narrow it before using a field.
 */
export const extensions = {
  getThemes: httpGet<ThemeRecord[]>('/api/extensions/themes'),
  getLoadedExtensions: httpGet<unknown[]>('/api/extensions'),
  getAssistants: httpGet<unknown[]>('/api/extensions/assistants'),
  getAgents: httpGet<unknown[]>('/api/extensions/agents'),
  getAcpAdapters:
    httpGet<{ _extensionName: string; id: string; name: string; avatar?: string }[]>('/api/extensions/acp-adapters'),
  getMcpServers: httpGet<McpServer[]>('/api/extensions/mcp-servers'),
  getSkills: httpGet<unknown[]>('/api/extensions/skills'),
  getSettingsTabs: httpGet<ExtensionSettingsTab[]>('/api/extensions/settings-tabs'),
  getWebuiContributions: httpGet<unknown[]>('/api/extensions/webui'),
  getAgentActivitySnapshot: httpGet<unknown>('/api/extensions/agent-activity'),
  getExtI18nForLocale: httpPost<unknown, OpenParams>('/api/extensions/i18n'),
  enableExtension: httpPost<unknown, OpenParams>('/api/extensions/enable'),
  disableExtension: httpPost<unknown, OpenParams>('/api/extensions/disable'),
  getPermissions: httpPost<unknown, OpenParams>('/api/extensions/permissions'),
  getRiskLevel: httpPost<unknown, OpenParams>('/api/extensions/risk-level'),
  stateChanged: backendEvent('extensions.state-changed'),
};

/**
 * Its change event has another name than the one in extensions, so code that depends on both
 * groups has to listen to both.
 */
export const hub = {
  getExtensionList: httpGet<unknown[]>('/api/hub/extensions'),
  install: httpPost<unknown, OpenParams>('/api/hub/install'),
  uninstall: httpPost<unknown, OpenParams>('/api/hub/uninstall'),
  retryInstall: httpPost<unknown, OpenParams>('/api/hub/retry-install'),
  checkUpdates: httpPost<unknown, OpenParams>('/api/hub/check-updates'),
  update: httpPost<unknown, OpenParams>('/api/hub/update'),
  onStateChanged: backendEvent('hub.state-changed'),
};
