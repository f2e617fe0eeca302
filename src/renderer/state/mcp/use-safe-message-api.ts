import { useEffect, useRef, useState } from 'react';
import { toast } from '../../base/kit/feedback.ts';
import type { Notices } from './connection-check.ts';

/** Toasts that fall silent when their view has gone: a check or a sign-in may end minutes later. */
export function useSafeMessageApi(): Notices {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const [notices] = useState(() => {
    const guard =
      (show: Notices['error']): Notices['error'] =>
      (...call) => {
        if (isShown.current) show(...call);
      };
    return { success: guard(toast.success), warning: guard(toast.warning), error: guard(toast.error) };
  });
  return notices;
}
