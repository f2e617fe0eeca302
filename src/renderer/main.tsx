import './styles/base.css';
import { createRoot } from 'react-dom/client';
import { initializeConfig } from './boot/client-settings.ts';
import { installNoiseGuards } from './boot/noise.ts';
import { Root } from './boot/Root.tsx';
import { holdEarlyTrayEvents } from './events/page-events.ts';
import { initLanguage } from './language/language.ts';
import { listenToHostCommands } from './layout/host-commands.ts';
import { initThemeAtBoot } from './theme/active-theme.ts';
import { initFontsAtBoot } from './theme/fonts.ts';
import { installBridgeTransport } from './transport/install.ts';

installNoiseGuards();
installBridgeTransport();
holdEarlyTrayEvents();
listenToHostCommands();
initThemeAtBoot();
initFontsAtBoot();
const startupLanguage = initLanguage();
void initializeConfig();
// Waiting for the table of the start-up language spares everyone else a flash of English.
void startupLanguage.then(renderRoot);

function renderRoot(): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  createRoot(element).render(<Root />);
}
