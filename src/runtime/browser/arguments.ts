import type { DesktopOptions } from '../types.ts';

/** Whatever would show the browser's own face, or call its maker's servers. */
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-search-engine-choice-screen',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-component-extensions-with-background-pages',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-breakpad',
  '--disable-hang-monitor',
  // A downloaded Chrome says in each window that it is for tests only.
  '--disable-infobars',
  // On Windows, a browser that starts itself anew loses the pipe by which it is steered: Chrome does so in an
  // administrator's terminal, and Edge in a compatibility mode.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // The profile keeps no passwords, and asking for the keyring would put a prompt before the first window.
  '--password-store=basic',
  '--use-mock-keychain',
];

const DISABLED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'OverscrollHistoryNavigation',
  'TouchpadOverscrollHistoryNavigation',
  'BackForwardCache',
  // Windows show one site, so a process kept ready for another one is only weight.
  'SpareRendererForSitePerProcess',
  // It compiles each script anew at every start, and so never uses the code that the browser has kept.
  'BackgroundResourceFetch',
  // Windows without a screen have an address bar, whose suggestions would load hundreds of scripts for each of them.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
];

/** What every run of the browser's executable needs, also one that only asks the running browser for a window. */
export function getProfileArguments({ profileFolder }: Pick<DesktopOptions, 'profileFolder'>): string[] {
  // The sandbox refuses to run as root; without --test-type a warning strip about that appears in each window.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
  return [`--user-data-dir=${profileFolder}`, ...asRoot];
}

export function getLaunchArguments(options: DesktopOptions): string[] {
  const { site, appId, isHeadless, exposesDevtools, disablesGpu } = options;
  const isX11 = process.platform === 'linux' && Boolean(process.env.DISPLAY);
  return [
    ...getProfileArguments(options),
    ...QUIET,
    '--remote-debugging-pipe',
    '--no-startup-window',
    '--enable-unsafe-extension-debugging',
    // A hidden window goes on working.
    '--disable-background-timer-throttling',
    // Local storage, which holds half-written words, reaches the disk after a second instead of up to a minute.
    '--enable-aggressive-domstorage-flushing',
    `--class=${appId}`,
    `--host-resolver-rules=MAP ${new URL(site.origin).host} 127.0.0.1:${site.port}`,
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    // An image from another port of this machine would be sent the site's cookie.
    '--enable-features=EnablePortBoundCookies',
    ...(isHeadless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    // Under Wayland a window can neither be placed nor hidden.
    ...(isX11 && !isHeadless ? ['--ozone-platform=x11'] : []),
    ...(exposesDevtools ? ['--remote-debugging-port=0'] : []),
    ...(disablesGpu ? ['--disable-gpu'] : []),
  ];
}

/** For the browser of the embedded views, which has no window on any screen. */
export function getViewArguments(options: Pick<DesktopOptions, 'profileFolder'>): string[] {
  return [
    ...getProfileArguments(options),
    ...QUIET,
    '--remote-debugging-pipe',
    '--no-startup-window',
    '--headless=new',
    '--screen-info={3840x2160}',
    // Otherwise pages believe that there is no mouse.
    '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
  ];
}
