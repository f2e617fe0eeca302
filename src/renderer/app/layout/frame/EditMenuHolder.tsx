import { useEffect, useState } from 'react';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import type { EditTarget } from './EditMenu.tsx';

const EditMenu = lazyView(() => import('./EditMenu.tsx'), 'EditMenu');

/** On the desktop the browser's own menu is kept out, since it offers to search, print and inspect. */
export function EditMenuHolder() {
  const [target, setTarget] = useState<EditTarget>();
  useEffect(() => {
    function open(event: MouseEvent): void {
      const [element] = event.composedPath();
      const field = element instanceof HTMLElement && element.matches(':read-write') ? element : undefined;
      const hasSelection = Boolean(getSelection()?.toString());
      if (event.defaultPrevented || !(field || hasSelection)) return;
      event.preventDefault();
      setTarget({ x: event.clientX, y: event.clientY, field, hasSelection });
    }
    window.addEventListener('contextmenu', open);
    return () => window.removeEventListener('contextmenu', open);
  }, []);
  const close = () => setTarget(undefined);
  return <LazyBoundary onClose={close}>{target && <EditMenu {...target} onClose={close} />}</LazyBoundary>;
}
