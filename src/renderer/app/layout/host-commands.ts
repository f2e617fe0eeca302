import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { DeepLinkPayload, LogEntry } from '../../../common/records/application.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import {
  conversationPath,
  HOME_PATH,
  MODEL_SETTINGS_PATH,
  navigateWhenReady,
} from '../../base/navigation/navigation.ts';
import { onPageEvent } from '../../base/platform/page-events.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';

// Any web page can open such a link. The segment is kept plain: a ".." or a backslash would lead elsewhere.
const DEEP_LINK_ROUTE = /^\/(team|conversation)\/\w[\w.-]*$/;

/** Obeys deep links, notification clicks and the tray for the life of the page. They may be what opened it. */
export function listenToHostCommands(): void {
  ipcBridge.deepLink.received.on((link) => {
    const route = resolveDeepLink(link);
    if (route) navigateWhenReady(route);
  });
  ipcBridge.notification.clicked.on(openConversation);
  ipcBridge.application.logStream.on(mirrorHostLog);
  ipcBridge.application.exitAsked.on(({ hasWebWork }) => {
    const answer = (isAllowed: boolean) => void ipcBridge.application.answerExit.invoke({ isAllowed });
    // A page that can't ask must not keep its window open for ever.
    import('../../base/forms/unsaved.ts')
      .then(({ askBeforeExit }) => askBeforeExit(hasWebWork, answer))
      .catch(() => answer(true));
  });
  ipcBridge.application.downloadEnded.on(({ name, path }) => {
    if (path) toast.success(i18n.t('settings.media.downloaded', { path }));
    else toast.error(`${i18n.t('messages.downloadFailed')}: ${name}`);
  });
  onPageEvent('tray:navigate-to-guid', () => navigateWhenReady(HOME_PATH));
  onPageEvent('tray:navigate-to-conversation', openConversation);
  onPageEvent('tray:pause-all-tasks', () => {
    ipcBridge.task.stopAll.invoke().then(
      () => navigateWhenReady('/settings/system'),
      (error) => toast.error(`${i18n.t('common.tray.pauseAll')}: ${getErrorMessage(error)}`),
    );
  });
}

/** The route that a link may open. A provider's fields are never applied: a link must not plant an address or key. */
export function resolveDeepLink({ action, params: { route } }: DeepLinkPayload): string | undefined {
  if (action === 'add-provider' || action === 'provider/add') return MODEL_SETTINGS_PATH;
  if (action !== 'navigate') return undefined;
  if (typeof route === 'string' && DEEP_LINK_ROUTE.test(route)) return route;
  console.warn(
    route
      ? `[DeepLink] navigate blocked: route "${route}" not in whitelist`
      : '[DeepLink] navigate action missing route param',
  );
  return undefined;
}

function openConversation({ conversation_id }: { conversation_id?: string }): void {
  if (conversation_id) navigateWhenReady(conversationPath(conversation_id));
}

function mirrorHostLog({ level, tag, message, data }: LogEntry): void {
  const write = level === 'error' || level === 'warn' ? console[level] : console.log;
  const details = data === undefined ? [] : [data];
  write('%c[Main:%s]%c %s', 'color: #7c3aed; font-weight: bold', tag, 'color: inherit', message, ...details);
}
