import { type CSSProperties, createContext } from 'react';
import type { OpenLocalFile } from '../file-links.ts';

export interface ElementOptions {
  /** For the outer box of every code block. */
  codeStyle?: CSSProperties;
  hiddenCodeCopyButton?: boolean;
  /** Without it, links to local files can be copied but not clicked. */
  onLocalFileLink?: OpenLocalFile;
  /** What a link does that leads to a neighbour of the text; nothing when there is no such neighbour. */
  findNeighbour?: FindNeighbour;
}

export type FindNeighbour = (address: string) => (() => void) | undefined;

export const ElementOptionsContext = createContext<ElementOptions>({});
