import { type ComponentType, useEffect, useState } from 'react';

const LONGEST_WAIT_MS = 2_000;

/** Fetched when the first page has had its turn, since it asks the host several things as it mounts. */
export function DeferredUpdateModal() {
  const [Modal, setModal] = useState<ComponentType>();
  useEffect(() => {
    function load(): void {
      import('../../features/updates/UpdateModal.tsx').then(
        ({ UpdateModal }) => setModal(() => UpdateModal),
        (error: unknown) => console.error('The update dialog could not be loaded:', error),
      );
    }
    const request = requestIdleCallback(load, { timeout: LONGEST_WAIT_MS });
    return () => cancelIdleCallback(request);
  }, []);
  return Modal ? <Modal /> : null;
}
