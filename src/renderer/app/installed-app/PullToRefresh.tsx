import { useEffect, useState } from 'react';
import { watchMediaQuery } from '../../base/platform/media-query.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';

/** An installed page has no button to reload it with. Draws nothing. */
export function PullToRefresh() {
  const isStandalone = useIsStandalonePwa();
  useEffect(() => {
    if (!isStandalone) return;
    const mounted = new AbortController();
    import('./pull-gesture.ts').then(
      ({ watchPull }) => watchPull(() => location.reload(), mounted.signal),
      (error: unknown) => console.warn('[PWA] Failed to load the pull gesture:', error),
    );
    return () => mounted.abort();
  }, [isStandalone]);
  return null;
}

function useIsStandalonePwa(): boolean {
  // The desktop's window is a browser without its bars too, and would match.
  const [isStandalone] = useState(
    () =>
      !isDesktopApp() &&
      (watchMediaQuery('(display-mode: standalone)').get() || Reflect.get(navigator, 'standalone') === true),
  );
  return isStandalone;
}
