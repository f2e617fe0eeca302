/*
 * Shows an html tab as source, as a page or as both, with `SplitView` given one renderer for each
 * side. Both sides read the same `tab.content`, and edits leave through `onChange`, so the page
 * follows the text once the tab is updated. An element picked in the page is added as a DOM
 * snippet.
 */
import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { addDomSnippet } from '../../../state/preview-tabs/operations.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { HtmlPage } from '../../html-preview/HtmlPage.tsx';
import { SplitView } from './SplitView.tsx';
import { useFileLocation } from './use-file-location.ts';

/**
 * The dynamic import leaves the editor to be loaded apart from this module, which is why it is
 * rendered inside `LazyBoundary`.
 */
const HTMLEditor = lazyView(() => import('../../code-editor/CodeEditor.tsx'), 'CodeEditor');

export function HtmlPreview({ tab, viewMode, isSplit, inspectMode, onChange }: ViewerProps) {
  const { t } = useTranslation();
  // Until there is a location the page side shows a loading state. The editor does not wait for
  // it.
  const file = useFileLocation(tab);
  return (
    <SplitView
      viewMode={viewMode}
      isSplit={isSplit}
      renderEditor={(sync) => (
        <LazyBoundary>
          <HTMLEditor
            language="html"
            value={tab.content}
            historyKey={`${tab.id}:${tab.title}`}
            readOnly={tab.metadata?.editable === false}
            onChange={onChange}
            {...sync}
          />
        </LazyBoundary>
      )}
      renderPreview={(sync) =>
        file ? (
          <HtmlPage
            tabId={tab.id}
            content={tab.content}
            isDirty={tab.isDirty}
            inspectMode={inspectMode}
            copySuccessMessage={t('preview.html.copySuccess')}
            onElementSelected={({ tag, html }) => addDomSnippet(tag, html)}
            {...file}
            {...sync}
          />
        ) : (
          <LoadingState />
        )
      }
    />
  );
}
