import { honourProxyVariables } from '../common/proxy.ts';
import { fieldsOf } from '../common/values.ts';
import { acquireInstanceLock, createLifecycle, type InstanceLock, type Lifecycle } from '../runtime/index.ts';
import { hasCommand, isCommercialWorkspace, isE2ETestMode, mode } from './base/launch/flags.ts';
import { applyLogLevel } from './base/log/console.ts';
import { surviveUncaughtErrors } from './base/log/failures.ts';
import { trustSystemCertificates } from './base/platform/certificates.ts';
import { keepCodeCachePrivate } from './base/platform/code-cache.ts';
import { DesktopPlatformServices } from './base/platform/desktop-services.ts';
import { getPlatformFolder } from './base/platform/folders.ts';
import { getLauncher, installation } from './base/platform/installation.ts';
import { readPackagedEnvironment } from './base/platform/packaged-environment.ts';
import { registerPlatformServices } from './base/platform/services.ts';
import { isMultiInstance } from './base/platform/user-data.ts';
import { findDeepLink } from './desktop/application/deep-links.ts';
import { captureUncaughtError, initSentry, setSentryDeviceId } from './services/reporting/sentry.ts';

/** `prepare` is what a checkout has to do before the backend and the page can load, such as building them. */
export async function runApplication(prepare = async (): Promise<void> => {}): Promise<void> {
  if (hasCommand('--version') || hasCommand('-v')) return console.log(installation.version);

  const lifecycle = installation.isPackaged ? createLifecycle(() => getLauncher().command) : createLifecycle();
  applyLogLevel();
  initSentry();
  surviveUncaughtErrors(captureUncaughtError);
  let isQuitting = false;
  let dataFolder: string | undefined;
  lifecycle.on('before-quit', () => {
    isQuitting = true;
  });
  try {
    if (installation.isPackaged) Object.assign(process.env, readPackagedEnvironment(installation));
    honourProxyVariables(process);
    // For an empty TZ, or a path in it, the browser can name no zone, and would show all times as those of Greenwich.
    if (/^$|^:?\//.test(process.env.TZ ?? 'unset')) delete process.env.TZ;
    trustSystemCertificates();
    keepCodeCachePrivate();
    registerPlatformServices(DesktopPlatformServices());
    dataFolder = getPlatformFolder('userData');
    setSentryDeviceId();
    if (isE2ETestMode || isMultiInstance()) return await handleAppReady(lifecycle, prepare);

    const isDesktop = mode === 'desktop';
    const lock = await acquireInstanceLock(dataFolder, { deepLinkUrl: findDeepLink(process.argv) }, isDesktop);
    if (lock) return await handleAppReady(lifecycle, prepare, lock);
    console.warn(
      mode === 'resetpass'
        ? 'Orvel Rure is running. Stop it first, then reset the password, or change it in its window under Settings → Remote.'
        : '[Orvel Rure] Another instance is already running; current process will exit.',
    );
    // A second desktop start has brought the first window forward; the other modes have done nothing.
    lifecycle.quit(isDesktop ? 0 : 1);
  } catch (error) {
    // A quit takes away what the start was still waiting for.
    if (isQuitting) return;
    if (fieldsOf(error).code === 'WINDOW_CLOSED') return lifecycle.quit();
    await (await import('./modes/start-failure.ts')).tellStartFailure(error, dataFolder);
    lifecycle.quit(1);
  }
}

async function handleAppReady(lifecycle: Lifecycle, prepare: () => Promise<void>, lock?: InstanceLock): Promise<void> {
  if (mode !== 'desktop' && isCommercialWorkspace()) {
    console.error(
      '[Orvel Rure] The account edition has no password for browsers. Pair one in the desktop application.',
    );
    return lifecycle.quit(1);
  }
  if (mode === 'desktop') return (await import('./modes/start-desktop.ts')).runDesktop(lifecycle, prepare, lock);
  await prepare();
  switch (mode) {
    case 'webui':
      return (await import('./modes/webui.ts')).runWebUI(lifecycle);
    case 'resetpass':
      return (await import('./modes/reset-password.ts')).runPasswordReset(lifecycle);
  }
}
