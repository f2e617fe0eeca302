/*
 * Copies text and remembers the time of the last success until a timer clears it.
 */
import { useEffect, useState } from 'react';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { copyText } from '../../../base/platform/clipboard.ts';

/** `copy` resolves with whether it worked; `isCopied` then holds for a while. */
export function useCopy(shownMs: number) {
  const [copiedAt, setCopiedAt] = useState<number>();
  // A new success restarts the wait: with 2000 ms, copies at 0 and at 1500 keep the sign until
  // 3500. The cleanup also stops the timer on unmount.
  useEffect(() => {
    if (copiedAt === undefined) return;
    const timer = setTimeout(() => setCopiedAt(undefined), shownMs);
    return () => clearTimeout(timer);
  }, [copiedAt, shownMs]);

  async function copy(text: string): Promise<boolean> {
    try {
      await copyText(text);
      setCopiedAt(Date.now());
      return true;
    } catch (error) {
      console.error('Failed to copy:', error);
      toast.error(i18n.t('common.copyFailed'));
      return false;
    }
  }

  return { isCopied: copiedAt !== undefined, copy };
}
