import { type ReactNode, useCallback, useState } from 'react';
import { createPortal } from 'react-dom';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { SHADOW_SHEETS } from './shadow-sheets.ts';

export function ShadowView({ children }: { children: ReactNode }) {
  const isMobile = useIsMobile();
  const [root, setRoot] = useState<ShadowRoot>();

  const attach = useCallback((host: HTMLDivElement | null) => {
    if (!host || host.shadowRoot) return;
    const shadowRoot = host.attachShadow({ mode: 'open' });
    shadowRoot.adoptedStyleSheets = SHADOW_SHEETS;
    setRoot(shadowRoot);
  }, []);

  return (
    <div ref={attach} className="markdown-shadow" data-mobile={isMobile || undefined}>
      {root && createPortal(children, root)}
    </div>
  );
}
