import type { CSSProperties } from 'react';

export interface BrowserWebviewProps {
  url: string;
  /** The tab that must not close before the page agrees. */
  tabId?: string;
  showNavBar?: boolean;
  /** Without one, what the page stores ends with the view. */
  partition?: string;
  /** Off for a view that lies behind another: it draws nothing, and no agent is led to it. */
  isShown?: boolean;
  /** The keyboard goes to the address field. */
  takesAddress?: boolean;
  className?: string;
  style?: CSSProperties;
  /** Also once at the start. An owner may hand the address back as `url`; the page does not load again for that. */
  onUrlChange?(url: string): void;
  onTitleChange?(title: string): void;
  onFaviconChange?(address: string): void;
  onDidFinishLoad?(): void;
  onDidFailLoad?(errorCode: string, description: string): void;
  /** Makes an address of what was typed, or refuses it. */
  resolveUrlInput?(text: string): string | undefined;
}
