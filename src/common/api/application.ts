import { httpGet } from '../backend-client/descriptors.ts';
import { bridge } from '../bridge/bridge.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type {
  CdpStatus,
  GpuOverride,
  GpuStatus,
  LogEntry,
  StartOnBootStatus,
  SystemFolders,
  SystemInfo,
} from '../records/application.ts';
import type { SuccessAnswer } from '../records/host-answer.ts';
import { backendEvent } from './emitters.ts';

const { buildProvider, buildEmitter } = bridge;

interface ApiSystemInfo extends Pick<SystemInfo, 'platform' | 'arch'> {
  cache_dir: string;
  rezu_dir: string;
  log_dir: string;
}

export type FormerThing = 'settings' | 'models' | 'mcpServers' | 'assistants' | 'channels';

export const application = {
  restart: buildProvider<{ manualRestartRequired?: boolean }>('restart-app'),
  /** The page tells that from now on it may hold unsaved work, for which an exit has to wait. */
  guardExit: buildProvider<void>('app.guard-exit'),
  /** The person ends the application. The page answers with `answerExit`, and again when it has asked them. */
  exitAsked: buildEmitter<{ hasWebWork: boolean }>('app.exit-asked'),
  answerExit: buildProvider<void, { isAllowed: boolean }>('app.answer-exit'),
  /** Whether a web page in one of the tabs holds unsaved work. */
  hasWebWork: buildProvider<boolean>('app.has-web-work'),
  /** What the window has saved lies at `path`; without one it failed. */
  downloadEnded: buildEmitter<{ name: string; path?: string }>('app.download-ended'),
  /** Toggles them, and answers whether they are open afterwards. */
  openDevTools: buildProvider<boolean>('open-dev-tools'),
  isDevToolsOpened: buildProvider<boolean>('is-dev-tools-opened'),
  systemInfo: withResponseMap(httpGet<ApiSystemInfo>('/api/system/info'), fromApiSystemInfo),
  getPath: buildProvider<string, { name: 'home' | 'desktop' | 'downloads' }>('app.get-path'),
  /** The new folders take effect after a restart. */
  updateSystemInfo: buildProvider<void, Omit<SystemFolders, 'logDir'> & { logDir?: string }>('update-system-info'),
  getZoomFactor: buildProvider<number>('app.get-zoom-factor'),
  /** Answers the factor that was applied. */
  setZoomFactor: buildProvider<number, { factor: number }>('app.set-zoom-factor'),
  /** The person zoomed with the keyboard, which the host obeys without the page. */
  zoomFactorChanged: buildEmitter<{ factor: number }>('app.zoom-factor-changed'),
  getCdpStatus: buildProvider<SuccessAnswer<CdpStatus>>('app.get-cdp-status'),
  updateCdpConfig: buildProvider<SuccessAnswer<{ enabled: boolean }>, { enabled: boolean }>('app.update-cdp-config'),
  clearBrowserData: buildProvider<SuccessAnswer>('app.clear-browser-data'),
  /** The page that agents may steer, and the workspace whose chats it belongs to; without a page, none. */
  reportBrowserWebContentsId: buildProvider<SuccessAnswer, { webContentsId?: number; workspace?: string }>(
    'app.report-browser-webcontents-id',
  ),
  getStartOnBootStatus: buildProvider<SuccessAnswer<StartOnBootStatus>>('app.get-start-on-boot-status'),
  setStartOnBoot: buildProvider<SuccessAnswer<StartOnBootStatus>, { enabled: boolean }>('app.set-start-on-boot'),
  getGpuStatus: buildProvider<SuccessAnswer<GpuStatus>>('app.get-gpu-status'),
  setGpuOverride: buildProvider<SuccessAnswer<GpuStatus>, { override: GpuOverride }>('app.set-gpu-override'),
  /** Where a former version's history lies that could not be taken over: by the host, or later by the backend. */
  getFailedUpgrade: buildProvider<string | null>('app.get-failed-upgrade'),
  /** What else could not be taken over. The answer comes once that has been tried. */
  getFailedHandOver: buildProvider<FormerThing[]>('app.get-failed-hand-over'),
  getStoppedImport: httpGet<{ stopped_at: string | null }>('/api/legacy-import'),
  importStopped: backendEvent('legacy.import-stopped'),
  writeRendererLog: buildProvider<void, LogEntry>('app.write-renderer-log'),
  logStream: buildEmitter<LogEntry>('app.log-stream'),
  devToolsStateChanged: buildEmitter<{ isOpen: boolean }>('app.devtools-state-changed'),
};

function fromApiSystemInfo({ cache_dir, rezu_dir, log_dir, platform, arch }: ApiSystemInfo): SystemInfo {
  return { cacheDir: cache_dir, rezuDir: rezu_dir, logDir: log_dir, platform, arch };
}
