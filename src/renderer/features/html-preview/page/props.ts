import type { ScrollSyncProps } from '../../../base/split/scroll-sync.ts';

export interface HTMLRendererProps extends ScrollSyncProps {
  content: string;
  /** Absolute. Relative addresses start from its folder. */
  file_path?: string;
  /** What lies outside it is not loaded. */
  workspace?: string;
  isDirty?: boolean;
  /** A hidden page goes on running. Desktop only. */
  isShown?: boolean;
  /** Another value loads the page anew. */
  reloadCount?: number;
  /** Another value leads back to this document, wherever its links have led. Desktop only. */
  refreshCount?: number;
  /** A click picks an element. Desktop only. */
  inspectMode?: boolean;
  copySuccessMessage?: string;
  /** Just before the page reads another file. */
  onFileRead?(path: string): void;
  onElementSelected?(element: { html: string; tag: string }): void;
}
