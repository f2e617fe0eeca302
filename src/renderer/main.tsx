import './base/platform/stand-ins.ts';
import './base/theme/base.css';
import { createRoot } from 'react-dom/client';
import { settleBrowserAddress } from './app/boot/browser-address.ts';
import { initializeConfig } from './app/boot/client-settings.ts';
import { installNoiseGuards } from './app/boot/noise.ts';
import { Root } from './app/boot/Root.tsx';
import { linkManifest } from './app/installed-app/manifest.ts';
import { registerServiceWorker } from './app/installed-app/service-worker.ts';
import { listenToHostCommands } from './app/layout/host-commands.ts';
import { startErrorReporting } from './app/reporting/error-reporting.ts';
import { fetchChatPageEarly } from './app/routes/early-chat.ts';
import { isSignedOut, wouldSignOutLoseWords } from './base/auth/session.ts';
import { leaveKeysToInputMethod } from './base/keyboard/composition.ts';
import { initLanguage } from './base/language/language.ts';
import { listenToHistorySteps } from './base/navigation/held-page.ts';
import { leaveWordsAtClosing } from './base/platform/closed-tab.ts';
import { holdEarlyTrayEvents } from './base/platform/page-events.ts';
import { isDesktopApp } from './base/platform/platform.ts';
import { initThemeAtBoot } from './base/theme/active-theme.ts';
import { initFontsAtBoot } from './base/theme/fonts.ts';
import { installBridgeTransport } from './base/transport/install.ts';

// The address may sign this browser in, so it comes before any call to the backend. Nothing is called while this file is
// still on the stack, or the browser would parse all of it again to tell where the first request comes from.
if (isDesktopApp()) queueMicrotask(boot);
else {
  // The words of somebody whose session has ended are not for the next one at this browser.
  leaveWordsAtClosing(() => !isSignedOut() && wouldSignOutLoseWords());
  void settleBrowserAddress().then(boot).then(linkManifest).then(registerServiceWorker);
}

function boot(): void {
  installNoiseGuards();
  leaveKeysToInputMethod();
  installBridgeTransport();
  holdEarlyTrayEvents();
  listenToHostCommands();
  listenToHistorySteps();
  initThemeAtBoot();
  initFontsAtBoot();
  const startupLanguage = initLanguage();
  startErrorReporting();
  void initializeConfig();
  // Waiting for the table of the start-up language spares everyone else a flash of English.
  void startupLanguage.then(renderRoot);
}

function renderRoot(): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  createRoot(element).render(<Root />);
  fetchChatPageEarly();
}
