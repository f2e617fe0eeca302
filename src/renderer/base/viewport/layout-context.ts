import { createContext, use } from 'react';

export interface Layout {
  isMobile: boolean;
  /** On a phone the sider is an overlay, and this hides it. */
  siderCollapsed: boolean;
  setSiderCollapsed(collapsed: boolean): void;
}

export const LayoutContext = createContext<Layout | undefined>(undefined);

/** Nothing outside the layout; views then behave as on a desktop with an open sider. */
export function useLayoutContext(): Layout | undefined {
  return use(LayoutContext);
}

export function useIsMobile(): boolean {
  return use(LayoutContext)?.isMobile ?? false;
}
