import { Copy, Download, PanelRightOpen } from 'lucide-react';
import { type ReactNode, use, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { openPreview } from '../../../state/preview-tabs/operations.ts';
import { useHasPreview } from '../../../state/preview-tabs/store.ts';
import { MarkdownStreamingContext, useRegisterWideContent } from '../contexts.ts';
import { copyAndTell, downloadAndTell } from '../export-text.ts';
import { ActionButton } from '../view/ActionButton.tsx';
import { toCsvText, toTabSeparatedText } from './table-text.ts';

const FILE_NAME = 'table.csv';

interface MarkdownTableProps {
  children: ReactNode;
  /** Without them the columns fit their contents. */
  columnShares?: readonly number[];
}

export function MarkdownTable({ children, columnShares }: MarkdownTableProps) {
  useRegisterWideContent();
  const { t } = useTranslation();
  const isStreaming = use(MarkdownStreamingContext);
  const hasPreview = useHasPreview();
  const table = useRef<HTMLTableElement>(null);
  const readRows = () => Array.from(table.current?.rows ?? [], (row) => Array.from(row.cells, readCell));

  return (
    <div className="markdown-table">
      <div className="markdown-content-actions">
        <ActionButton
          label={t('messages.copyCsv')}
          disabled={isStreaming}
          onClick={() => copyAndTell(toCsvText(readRows()))}
        >
          CSV
        </ActionButton>
        {hasPreview && (
          <ActionButton
            icon={PanelRightOpen}
            label={t('preview.openInPanelTooltip')}
            disabled={isStreaming}
            onClick={() =>
              openPreview(toCsvText(readRows()), 'csv', { title: FILE_NAME, file_name: FILE_NAME, editable: false })
            }
          />
        )}
        <ActionButton
          icon={Copy}
          label={t('common.copy')}
          onClick={() => copyAndTell(toTabSeparatedText(readRows()))}
        />
        <ActionButton
          icon={Download}
          label={`${t('common.download')} CSV`}
          disabled={isStreaming}
          onClick={() => downloadAndTell(toCsvText(readRows()), FILE_NAME, 'text/csv;charset=utf-8')}
        />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll a wide table */}
      <div className="markdown-table-scroller" tabIndex={0}>
        <table ref={table} data-long={columnShares && true} style={columnShares && describeColumns(columnShares)}>
          {children}
        </table>
      </div>
    </div>
  );
}

function describeColumns(shares: readonly number[]): Record<string, string | number> {
  return { '--column-count': shares.length, '--columns': shares.map((share) => `minmax(100px, ${share}fr)`).join(' ') };
}

/** A typeset formula holds its text four times over; its source is taken. */
function readCell(node: Node): string {
  if (!(node instanceof Element)) return node.textContent ?? '';
  if (node.matches('.formula-source')) return '';
  if (node.matches('.markdown-local-file-badge')) {
    const lines = node.textContent?.replaceAll('L', '') ?? '';
    // Most names hold it already: "cart.ts:42", "cart.ts#L42", "42".
    const numbers = node.previousSibling?.textContent?.split(/\D+/);
    return numbers?.includes(String(Number.parseInt(lines, 10))) ? '' : `:${lines}`;
  }
  if (node.matches('.katex')) return node.querySelector('annotation')?.textContent ?? '';
  return Array.from(node.childNodes, readCell).join('');
}
