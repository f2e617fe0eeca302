/*
 * Asks for confirmation before it runs the given `logout`, and hands a failure of it to a toast.
 */
import { wouldSignOutLoseWords } from '../../base/auth/session.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { dialog } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';

export function confirmSignOut(logout: () => Promise<void>): void {
  // Checked once, when the dialog opens. The leading space parts this sentence from the question
  // it is appended to.
  const loss = wouldSignOutLoseWords() ? ` ${i18n.t('settings.account.logoutLoses')}` : '';
  dialog.confirm({
    title: i18n.t('settings.account.logout'),
    content: i18n.t('settings.account.logoutConfirm') + loss,
    okText: i18n.t('settings.account.logout'),
    cancelText: i18n.t('settings.account.cancel'),
    okButtonProps: { danger: true },
    onOk: () => logout().catch(toastFailure('common.error')),
  });
}
