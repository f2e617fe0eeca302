import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { copyText } from '../../base/platform/clipboard.ts';
import { downloadTextFile } from '../../base/platform/download.ts';

export function copyAndTell(text: string): void {
  copyText(text).then(() => toast.success(i18n.t('common.copySuccess')), tellCopyFailed);
}

export function tellCopyFailed(): void {
  toast.error(i18n.t('common.copyFailed'));
}

export function downloadAndTell(text: string, fileName: string, type?: string): void {
  try {
    downloadTextFile(text, fileName, type);
  } catch {
    toast.error(i18n.t('messages.downloadFailed'));
  }
}
