import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { ensureAndSwitch, normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';
import { isSignedOut } from '../auth/session.ts';
import { detectStartupLanguage, rememberLanguage, resolveSettledLanguage } from './choice.ts';
import { applyDocumentLanguage } from './direction.ts';
import { buildTranslation, i18n } from './i18n.ts';

const SETTING_KEY = 'language';

let lastSwitch: Promise<unknown> = Promise.resolve();

/** Resolves when the start-up language is shown, or has failed to load. Call it once, before the settings load. */
export function initLanguage(): Promise<void> {
  i18n.on('languageChanged', applyDocumentLanguage);
  configService.onLoaded(() => {
    initLanguageFromConfig().catch((error: unknown) => console.error('Failed to initialize language:', error));
  });
  ipcBridge.systemSettings.languageChanged.on(({ language: code }) => {
    const language = normalizeLanguageCode(code);
    show(language).then(() => rememberLanguage(language), logLoadFailure(language));
  });

  const language = detectStartupLanguage();
  applyDocumentLanguage(i18n.language);
  return show(language).catch(logLoadFailure(language));
}

/** A change by the user: shown at once, stored, and announced to the other windows. */
export async function switchLanguage(code: string): Promise<void> {
  const language = normalizeLanguageCode(code);
  await show(language);
  if (isSignedOut()) return rememberLanguage(language);
  await configService.set(SETTING_KEY, language);
  rememberLanguage(language);
  await ipcBridge.systemSettings.changeLanguage.invoke({ language }).catch(() => {
    // The choice is stored; other windows then follow at their next start.
  });
}

async function initLanguageFromConfig(): Promise<void> {
  const setting = configService.get(SETTING_KEY);
  const language = resolveSettledLanguage(setting);
  await show(language);
  rememberLanguage(language);
  if (setting) return;
  await configService.set(SETTING_KEY, language);
  await ipcBridge.systemSettings.changeLanguage.invoke({ language });
}

/** One after the other, or a table that is slow to arrive would win over a later choice. */
function show(language: SupportedLanguage): Promise<void> {
  const shown = lastSwitch.then(async () => {
    if (language !== i18n.language) await ensureAndSwitch(i18n, language, buildTranslation);
  });
  lastSwitch = Promise.allSettled([shown]);
  return shown;
}

function logLoadFailure(language: SupportedLanguage) {
  return (error: unknown) => console.error(`Failed to load language ${language}:`, error);
}
