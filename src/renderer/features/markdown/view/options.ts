import { type CSSProperties, createContext } from 'react';
import type { OpenLocalFile } from '../file-links.ts';

export interface ElementOptions {
  /** For the outer box of every code block. */
  codeStyle?: CSSProperties;
  hiddenCodeCopyButton?: boolean;
  /** Without it, links to local files can be copied but not clicked. */
  onLocalFileLink?: OpenLocalFile;
}

export const ElementOptionsContext = createContext<ElementOptions>({});
