import type { PreviewContentType, PreviewTabMetadata } from '../../../common/records/preview.ts';

export interface PreviewTab {
  id: string;
  title: string;
  content: string;
  content_type: PreviewContentType;
  metadata?: PreviewTabMetadata;
  isDirty: boolean;
  /** The text as last read from or written to its source. */
  originalContent: string;
}

/** What each scope has of its own. */
export interface TabSet {
  isOpen: boolean;
  tabs: readonly PreviewTab[];
  activeTabId: string | null;
}

/** An element picked in an HTML preview, for the composer. */
export interface DomSnippet {
  id: string;
  tag: string;
  html: string;
}

export const EMPTY_TAB_SET: TabSet = { isOpen: false, tabs: [], activeTabId: null };
