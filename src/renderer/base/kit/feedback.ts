import type { App, MessageArgsProps, ModalFuncProps, NotificationArgsProps } from 'antd';
import type { Key, ReactNode } from 'react';
import { clamp } from '../values/clamp.ts';
import { createOwnClicks } from './own-clicks.ts';

/**
 * Toasts, notices and dialogs opened from code. They are drawn by holders inside the kit's provider, where theme,
 * language and direction reach them. Of the kit only types are imported, so rules that use this file run in Node.js.
 */

type Holders = ReturnType<typeof App.useApp>;
type Tone = 'success' | 'info' | 'warning' | 'error';

export type DialogOptions = ModalFuncProps;
export interface DialogHandle {
  update(options: DialogOptions): void;
  destroy(): void;
}

const SHORTEST_TOAST_SECONDS = 3;
/** Nothing closes a toast, and it lies on the title bar. */
const LONGEST_TOAST_SECONDS = 20;
const READ_CHARACTERS_PER_SECOND = 15;

let holders: Holders | undefined;
/** The closers of toasts, by key or text. */
const openToasts = new Map<ReactNode, () => void>();
const openDialogs = new Set<DialogHandle>();

/** For `UiConfigProvider`. */
export function connectHolders(next: Holders): () => void {
  holders = next;
  return () => {
    if (holders === next) holders = undefined;
  };
}

function getHolders(): Holders {
  if (!holders) throw new Error('Toasts, notices and dialogs need a mounted UiConfigProvider');
  return holders;
}

function toastOf(type: Tone | 'loading') {
  return (content: ReactNode, options: Omit<MessageArgsProps, 'content' | 'type'> = {}): void => {
    const { key = content, ...rest } = options;
    // Not by a key of the kit's: with it the new toast gets what is left of the old one's time, or stays for ever.
    closeToast(key);
    const duration = typeof content === 'string' ? getReadingSeconds(content) : SHORTEST_TOAST_SECONDS;
    const onClose = () => void openToasts.delete(key);
    openToasts.set(key, getHolders().message.open({ duration, onClose, ...rest, type, content }));
  };
}

function closeToast(key: ReactNode): void {
  openToasts.get(key)?.();
  openToasts.delete(key);
}

/** The reason of a failure can be long. */
function getReadingSeconds(text: string): number {
  return clamp(text.length / READ_CHARACTERS_PER_SECOND, SHORTEST_TOAST_SECONDS, LONGEST_TOAST_SECONDS);
}

function noticeOf(type: Tone) {
  return (options: NotificationArgsProps): void => getHolders().notification.open({ ...options, type });
}

function dialogOf(type: Tone | 'confirm') {
  return (options: DialogOptions): DialogHandle => {
    // The kit's handle is thenable: returned from an async function, it would wait for the dialog to close.
    const { update, destroy } = getHolders().modal[type]({
      centered: true,
      wrapProps: createOwnClicks().wrapProps,
      // The second half of a hurried Enter, or a blank of somebody who writes on, would destroy something unasked.
      focusable: { autoFocusButton: options.okButtonProps?.danger ? 'cancel' : 'ok' },
      ...options,
      afterClose: () => {
        openDialogs.delete(handle);
        options.afterClose?.();
      },
    });
    const handle = { update, destroy };
    openDialogs.add(handle);
    return handle;
  };
}

/** Closes all questions, as if each had been answered with "no". */
export function closeDialogs(): void {
  for (const { destroy } of openDialogs) destroy();
}

/** One line that goes by itself. `duration` is in seconds, 0 for no limit; the same `key` or text replaces. */
export const toast = {
  success: toastOf('success'),
  info: toastOf('info'),
  warning: toastOf('warning'),
  error: toastOf('error'),
  loading: toastOf('loading'),
  close: closeToast,
};

/** A card in the corner with `title`, `description` and `actions`; `duration` and `key` as for toasts. */
export const notice = {
  success: noticeOf('success'),
  info: noticeOf('info'),
  warning: noticeOf('warning'),
  error: noticeOf('error'),
  close: (key: Key): void => getHolders().notification.destroy(key),
};

/** While the promise of `onOk` is pending its button is busy; when it rejects the dialog stays open. */
export const dialog = {
  confirm: dialogOf('confirm'),
  info: dialogOf('info'),
  warning: dialogOf('warning'),
  error: dialogOf('error'),
};
