import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { APP_DISPLAY_NAME } from '../../../common/backend-client/brand.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { conversationPath, globalNavigate } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { getListedConversation } from '../../state/conversations/conversation-list.ts';
import { createStreamNotifier, type NotificationChannel } from './stream-notifier.ts';

/** The host holds these back while the window has the focus, and answers their clicks. */
export const desktopChannel: NotificationChannel = {
  shouldShow({ kind, conversationId }) {
    const isScheduledRun = kind !== 'confirmation' && Boolean(getListedConversation(conversationId)?.extra.cron_job_id);
    return isOn('system.notificationEnabled') && (!isScheduledRun || isOn('system.cronNotificationEnabled'));
  },
  show(body, { conversationId }) {
    ipcBridge.notification.show
      .invoke({ title: APP_DISPLAY_NAME, body, conversation_id: conversationId })
      .catch((error) => console.error('Failed to show a notification:', error));
  },
};

/** Never asks for the permission: that is for the settings page, where the person expects the question. */
const browserChannel: NotificationChannel = {
  shouldShow() {
    const isAllowed = isSecureContext && 'Notification' in window && Notification.permission === 'granted';
    return isAllowed && document.hidden && isOn('system.notificationEnabled');
  },
  show(body, { conversationId }) {
    try {
      const notification = new Notification(APP_DISPLAY_NAME, { body });
      notification.addEventListener('click', () => {
        window.focus();
        globalNavigate(conversationPath(conversationId));
        notification.close();
      });
    } catch (error) {
      console.error('[useBrowserNotification] Failed to show notification:', error);
    }
  },
};

export function useDesktopNotification(): void {
  useTurnNotifications(desktopChannel, isDesktopApp());
}

export function useBrowserNotification(): void {
  useTurnNotifications(browserChannel, !isDesktopApp());
}

/** Tells a person who looks elsewhere that an agent has finished, or waits for their answer. */
function useTurnNotifications(channel: NotificationChannel, isInUse: boolean): void {
  useEffect(() => {
    if (isInUse) return ipcBridge.conversation.responseStream.on(createStreamNotifier(channel));
  }, [channel, isInUse]);
}

function isOn(setting: string): boolean {
  return configService.get(setting) !== false;
}
