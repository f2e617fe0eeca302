import { useEffect, useEffectEvent } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { onSignOut } from '../auth/session.ts';
import { type DialogHandle, dialog } from '../kit/feedback.ts';
import { i18n } from '../language/i18n.ts';
import { holdPage } from '../navigation/held-page.ts';
import { isDesktopApp } from '../platform/platform.ts';

let question: DialogHandle | undefined;

/** Each answers whether words of the person would go with the window. */
const losses = new Set<() => boolean>();
let isExitGuarded = false;

const wouldExitLose = () => [...losses].some((wouldLose) => wouldLose());

function guardExit(hasLoss: () => boolean): () => void {
  losses.add(hasLoss);
  if (!isExitGuarded && isDesktopApp()) void ipcBridge.application.guardExit.invoke();
  // A browser asks in its own words.
  else if (!isExitGuarded) addEventListener('beforeunload', (event) => wouldExitLose() && event.preventDefault());
  isExitGuarded = true;
  return () => void losses.delete(hasLoss);
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Leaves at once, or asks first when words of the person would go with it. */
export function confirmLoss(hasLoss: boolean, leave: () => void): void {
  if (hasLoss) {
    // Who presses Back twice is asked once, about the last step.
    question?.destroy();
    question = dialog.confirm({
      title: i18n.t('preview.unsavedChangesTitle'),
      content: i18n.t('preview.unsavedChangesMessage'),
      okText: i18n.t('preview.confirmExit'),
      cancelText: i18n.t('preview.continueEdit'),
      okButtonProps: { danger: true },
      onOk: leave,
    });
  } else {
    leave();
  }
}

/** Answers a way out of the application that began outside the page: at once, and after a "no" when the person agrees. */
export function askBeforeExit(hasWebWork: boolean, answer: (isAllowed: boolean) => void): void {
  const hasLoss = hasWebWork || wouldExitLose();
  if (hasLoss) answer(false);
  confirmLoss(hasLoss, () => answer(true));
}

/** For every way out of the application that begins in the page. */
export async function leaveApplication(leave: () => unknown): Promise<void> {
  const hasWebWork = await ipcBridge.application.hasWebWork.invoke();
  askBeforeExit(hasWebWork, (isAllowed) => isAllowed && leave());
}

/** For a dialog that outlives pages, but not the window. */
export function useGuardedExit(hasLoss: boolean): void {
  useEffect(() => (hasLoss ? guardExit(() => true) : undefined), [hasLoss]);
}

/** For a dialog that would go with its page, when the browser goes back or a notification leads elsewhere. */
export function useHeldPage(hasLoss: () => boolean): void {
  const hold = useEffectEvent((leave: () => void) => {
    const isHeld = hasLoss();
    if (isHeld) confirmLoss(true, leave);
    return isHeld;
  });
  const wouldLose = useEffectEvent(hasLoss);
  useEffect(() => {
    const release = holdPage((leave) => hold(leave));
    const endGuard = guardExit(() => wouldLose());
    return () => {
      release();
      endGuard();
      // A save that was under way has succeeded, and there is nothing left to ask about.
      question?.destroy();
    };
  }, []);
}

/** Notes the fields in which the person types. One line is soon written again, and not worth a question. */
export function createTypedFields() {
  const fields = new Set<TextField>();
  return {
    note({ target }: { target: EventTarget }): void {
      if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) fields.add(target);
    },
    holdMoreThanALine(): boolean {
      const filled = [...fields].filter((field) => field.isConnected && field.value.trim() !== '');
      return filled.length > 1 || filled.some((field) => field instanceof HTMLTextAreaElement);
    },
  };
}

/** What is still to be saved of a form that was open to typing while `sent` was on its way. */
export function withoutSaved(typed: object, sent: object) {
  return Object.fromEntries(Object.entries(typed).filter(([name, value]) => value !== Reflect.get(sent, name)));
}

/** What is written on a page and not saved yet outlives the page, as the draft of a chat does, until sign-out. */
export function createKeeper<Unsaved>() {
  const kept = new Map<string, Unsaved>();
  const isFilled = () => kept.size > 0;
  onSignOut(() => kept.clear(), isFilled);
  return {
    get: (key: string) => kept.get(key),
    latest: () => [...kept.values()].at(-1),
    set(key: string, unsaved: Unsaved): void {
      kept.set(key, unsaved);
      guardExit(isFilled);
    },
    forget: (key: string) => void kept.delete(key),
  };
}
