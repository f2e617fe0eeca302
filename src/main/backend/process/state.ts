import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { CALLER_HEADER, HOST_SECRET_HEADER, HOST_SECRET_VARIABLE } from '../../../common/backend-protocol.ts';
import type { BackendStartupFailureInfo } from '../../../common/records/startup-failure.ts';
import { isE2ETestMode, mode } from '../../base/launch/flags.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getDataPath } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import type { HostStorage } from '../../base/storage/storage.ts';
import { completeSearchPath } from '../search-path/search-path.ts';
import { assertStartupArchitecture } from './architecture.ts';
import { resolveBinaryPath } from './binary.ts';
import { resolveDebugBackendStartupFailure } from './debug-failure.ts';
import { configureManagedCodex } from './managed-codex.ts';
import { BackendStartupCancelledError } from './startup-error.ts';
import { classifyBackendStartupFailure } from './startup-failure.ts';
import { BackendLifecycleManager } from './supervisor.ts';
import type { BackendApp, StartOptions, StartRequest } from './types.ts';

export type BackendState = ReturnType<typeof createBackendState>;

/** In the account edition the backend serves whoever is signed in, out of that account's own folder. */
export interface BackendTenancy {
  /** Asked at each start. */
  getPlace(): { dataDir: string; env: NodeJS.ProcessEnv };
  getHeaders(): Record<string, string>;
}

/**
 * How the backend's start went: pending, then ready or failed. Failed can still turn ready. Ready is final until the
 * account changes or the supervisor gives up, since most crashes are its matter alone.
 */
export function createBackendState(
  storage: HostStorage,
  reportFailure: (error: unknown) => Promise<void>,
  tenancy?: BackendTenancy,
) {
  const dirs = storage.getSystemDir();
  // Whoever shows it to the backend is the desktop user. It stays out of our own environment, which others inherit.
  const secret = randomBytes(32).toString('hex');
  const app: BackendApp = { ...installation };
  const backendManager = new BackendLifecycleManager(app, () => resolveBinaryPath(installation));
  const events = new EventEmitter<{ change: [] }>();
  let failure: BackendStartupFailureInfo | null = null;
  let isReady = false;
  let isStopped = false;
  let recovery: Promise<void> | undefined;

  /** Gives the folders, and sets the variables that go with them. */
  function takePlace(): StartRequest {
    const place = tenancy?.getPlace();
    app.env = { ...place?.env, [HOST_SECRET_VARIABLE]: secret };
    return { dataDir: place?.dataDir ?? getDataPath(), logDir: dirs.logDir, dirs };
  }

  /** Never rejects: a failure becomes the state, which the window shows. */
  async function start(): Promise<void> {
    const hasWindow = mode === 'desktop';
    const debugFailure = resolveDebugBackendStartupFailure(hasWindow && (!installation.isPackaged || isE2ETestMode));
    if (debugFailure) return setFailure(debugFailure);
    try {
      assertStartupArchitecture(installation);
      // A test decides by its own PATH which agents exist.
      if (!isE2ETestMode) await completeSearchPath(storage.ProcessConfig, passOnSearchPath);
      const appPath = (isE2ETestMode && process.env.KESTUI_E2E_CODEX_ROOT) || installation.appPath;
      const codex = configureManagedCodex({ ...installation, appPath, env: process.env, dataPath: getDataPath() });
      if (codex.enabled && !codex.available) console.warn('[Orvel] Managed Codex unavailable:', codex.errorCode);
      if (isStopped) return;
      const options: StartOptions = {
        allowPendingOnHealthTimeout: hasWindow,
        onHealthTimeout: markBackendStartupFailed,
        onPendingExit: markBackendStartupFailed,
        onGivenUp: markBackendLost,
        onReady: (latePort) => markBackendReady(latePort, 'backendManager.lateReady'),
      };
      // The same port as before, if there was one: the host's calls go on meanwhile, and carry its secret.
      const port = await backendManager.start({ ...takePlace(), options, preferredPort: globalThis.__backendPort });
      if (backendManager.status === 'running') markBackendReady(port, 'backendManager.start');
    } catch (error) {
      const reported = markBackendStartupFailed(error);
      // Without a window the process ends next.
      if (!hasWindow) await reported;
    }
  }

  /** For a PATH that was not complete yet when the backend was started with it. */
  function passOnSearchPath(): void {
    if (!isReady) return void events.once('change', passOnSearchPath);
    httpRequest('PUT', '/api/agents/search-path', { path: process.env.PATH }).catch(
      logFailure('[Orvel Rure] Failed to pass on PATH:'),
    );
  }

  /** Only after the person confirmed: the backend sets the damaged database aside and begins an empty one. */
  async function recoverCorruptedDatabase(): Promise<void> {
    if (failure?.reason !== 'backend_recoverable_database_corruption') {
      console.warn('[Orvel Rure] Ignoring corrupted database recovery request outside recoverable failure state.');
      throw new Error('backend_corrupted_database_recovery_not_available');
    }
    // A second click must not stop the backend in the middle of the rebuild.
    recovery ??= restartWithRecovery().finally(() => {
      recovery = undefined;
    });
    await recovery;
  }

  async function restartWithRecovery(): Promise<void> {
    console.info('[Orvel Rure] User confirmed corrupted database backup and rebuild.');
    const source = 'backendManager.recoverCorruptedDatabase';
    const onReady = (port: number) => markBackendReady(port, `${source}.lateReady`);
    const options = { onReady, onGivenUp: markBackendLost };
    const flags = { recoverCorruptedDatabase: true };
    await backendManager.stop();
    try {
      markBackendReady(await backendManager.start({ ...takePlace(), options, flags }), source);
    } catch (error) {
      void markBackendStartupFailed(error);
      throw error;
    }
  }

  /** Takes a `stop` back. On the old port, which agents and the front server were given. */
  async function resume(): Promise<void> {
    isStopped = false;
    const onReady = (port: number) => markBackendReady(port, 'backendManager.resume');
    const options = { onReady, onGivenUp: markBackendLost };
    onReady(await backendManager.start({ ...takePlace(), options, preferredPort: backendManager.port }));
  }

  function markBackendReady(port: number, source: string): void {
    // Published again after a crash: the backend may have come back on another port.
    globalThis.__backendPort = port;
    if (isReady) return;
    // Not earlier: without a port, calls go to a standard one, where anybody could be listening.
    globalThis.__orvelCoreHeaders = () => ({
      ...tenancy?.getHeaders(),
      [HOST_SECRET_HEADER]: secret,
      [CALLER_HEADER]: 'host',
    });
    console.info(`[Orvel Rure] ${source} ready (port=${port})`);
    isReady = true;
    failure = null;
    globalThis.__backendStartupFailed = false;
    events.emit('change');
  }

  async function markBackendStartupFailed(error: unknown): Promise<void> {
    if (isReady || error instanceof BackendStartupCancelledError) return;
    const info = classifyBackendStartupFailure(error);
    setFailure(info);
    if (info.reason === 'backend_startup_pending_slow') return;
    console.error('[Orvel Rure] Backend start failed:', error);
    await reportFailure(error);
  }

  /** Tells of the loss: the window would look well, and wait for answers without end. */
  function markBackendLost(error: unknown): Promise<void> {
    isReady = false;
    return markBackendStartupFailed(error);
  }

  function setFailure(info: BackendStartupFailureInfo): void {
    failure = { ...info, appVersion: installation.version };
    globalThis.__backendStartupFailed = true;
    events.emit('change');
  }

  return {
    secret,
    start,
    resume,
    /** Ends every turn and agent, and starts in the place that the tenancy gives now. Never rejects. */
    async move(): Promise<void> {
      isReady = false;
      await backendManager.stop();
      await start();
    },
    recoverCorruptedDatabase,
    getPort: () => backendManager.port,
    getFailure: () => failure,
    isReady: () => isReady,
    /** Lets the window show its starting view while the start goes on. */
    markSlow: () => setFailure({ reason: 'backend_startup_pending_slow' }),
    onChange(listener: () => void): () => void {
      events.on('change', listener);
      return () => void events.off('change', listener);
    },
    stop(): Promise<void> {
      isStopped = true;
      return backendManager.stop();
    },
  };
}
