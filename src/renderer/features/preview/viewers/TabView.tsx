/*
 * Picks the component that draws a tab and wraps it in a lazy boundary with a loading state. The
 * state of the file comes before its content type: a missing or oversized file gets a notice
 * instead of its viewer. Viewers receive the tab's props unchanged, except where small wrappers
 * translate them for components with other props.
 */
import type { ComponentType } from 'react';
import type { PreviewContentType } from '../../../../common/records/preview.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { CsvTableView } from '../../delimited-text/CsvTableView.tsx';
import { MissingFileView, TooLargeView, UnsupportedView } from './notices.tsx';

const CodeTab = lazyView(() => import('./CodeTab.tsx'), 'CodeTab');
const DiffViewer = lazyView(() => import('../../diff/DiffViewer.tsx'), 'DiffViewer');
const OfficeDocumentPreview = lazyView(() => import('./OfficeDocumentPreview.tsx'), 'OfficeDocumentPreview');

/**
 * The record is partial: a content type without an entry yields no viewer, and `TabView` then
 * draws nothing inside the boundary.
 */
const VIEWERS: Partial<Record<PreviewContentType, ComponentType<ViewerProps>>> = {
  code: CodeTab,
  html: lazyView(() => import('./HtmlPreview.tsx'), 'HtmlPreview'),
  csv: CsvTab,
  diff: ({ tab, viewMode }) => <DiffViewer content={tab.content} viewMode={viewMode} hideToolbar />,
  markdown: lazyView(() => import('./MarkdownPreview.tsx'), 'MarkdownPreview'),
  image: lazyView(() => import('./ImagePreview.tsx'), 'ImagePreview'),
  pdf: lazyView(() => import('./PdfPreview.tsx'), 'PdfPreview'),
  // The three office kinds share one component and differ only in `docType`. As each wrapper is a
  // component of its own, a tab that changes between them is mounted afresh.
  word: ({ tab }) => <OfficeDocumentPreview docType="word" tab={tab} />,
  ppt: ({ tab }) => <OfficeDocumentPreview docType="ppt" tab={tab} />,
  excel: ({ tab }) => <OfficeDocumentPreview docType="excel" tab={tab} />,
  unsupported: UnsupportedView,
};

/** The view that fits the tab, unless that is a web page. Each loads at its first use, and its failure stays in its place. */
export function TabView(props: ViewerProps) {
  const { content_type, metadata } = props.tab;
  // Missing is tested first, so a tab marked both missing and oversized gets the notice for a
  // missing file.
  const Viewer = metadata?.missingFile ? MissingFileView : metadata?.oversized ? TooLargeView : VIEWERS[content_type];
  return <LazyBoundary fallback={<LoadingState />}>{Viewer && <Viewer {...props} />}</LazyBoundary>;
}

function CsvTab(props: ViewerProps) {
  const { content, title, metadata } = props.tab;
  // Only an explicit `editable: false` leads to the table; without metadata the text opens in the
  // code tab. Past this line metadata is sure to exist.
  if (metadata?.editable !== false) return <CodeTab {...props} />;
  return <CsvTableView text={content} fileName={metadata.file_name || title} fullHeight />;
}
