/*
 * Reports the outcome of an action in translated toasts, and asks before a deletion, which runs
 * only once the person has confirmed.
 */
import { dialog, toast } from '../kit/index.ts';
import { i18n } from '../language/i18n.ts';
import { getErrorMessage } from '../values/error-message.ts';

/** For `.catch`: says what failed, and why. */
export function toastFailure(textKey = 'common.saveFailed'): (error: unknown) => void {
  return (error) => toast.error(`${i18n.t(textKey)}: ${getErrorMessage(error)}`);
}

interface DeleteOptions {
  /** What is about to be destroyed. */
  name: string;
  question: string;
  remove(): Promise<unknown>;
}

export function confirmDelete({ name, question, remove }: DeleteOptions): void {
  dialog.confirm({
    title: `${i18n.t('common.confirmDelete')}: ${name}`,
    content: question,
    okText: i18n.t('common.delete'),
    cancelText: i18n.t('common.cancel'),
    okButtonProps: { danger: true },
    // As the second argument of `then`, the failure handler hears only of a rejected `remove`, and
    // the promise given to the dialog then still resolves.
    onOk: () => remove().then(() => toast.success(i18n.t('common.deleteSuccess')), toastFailure('common.deleteFailed')),
  });
}
