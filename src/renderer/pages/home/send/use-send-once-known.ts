import { useEffect, useEffectEvent, useState } from 'react';

/**
 * Enter may come before the page knows with which model and permissions the assistant starts. The message then leaves
 * as soon as it does: what the page can only guess would be taken for the person's choice, and might allow more.
 */
export function useSendOnceKnown(isKnown: boolean, send: () => void) {
  const [isWaiting, setWaiting] = useState(false);
  const sendNow = useEffectEvent(() => {
    setWaiting(false);
    send();
  });
  useEffect(() => {
    if (isWaiting && isKnown) sendNow();
  }, [isWaiting, isKnown]);
  return { isWaiting, requestSend: () => setWaiting(true) };
}
