import { Copy, LoaderCircle, PanelRightOpen, Scan, ZoomIn, ZoomOut } from 'lucide-react';
import { type CSSProperties, type MouseEvent, memo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { clamp } from '../../../base/values/clamp.ts';
import { openPreview } from '../../../state/preview-tabs/operations.ts';
import { useHasPreview } from '../../../state/preview-tabs/store.ts';
import { CodeSection } from '../code/CodeSection.tsx';
import { useRegisterWideContent } from '../contexts.ts';
import { copyAndTell } from '../export-text.ts';
import { ActionButton } from '../view/ActionButton.tsx';
import { type DiagramKind, useDiagram } from './use-diagram.ts';
import { usePan } from './use-pan.ts';

const SvgViewerModal = lazyView(() => import('./SvgViewerModal.tsx'), 'SvgViewerModal');

const ZOOM = { min: 0.25, max: 4, step: 0.25 };
const DRAG_THRESHOLD_PX = 4;
const TITLE_CHARS = 48;
/** WaveDrom draws in black, whatever the theme. */
const WAVEDROM_BACKGROUND = '#f9fafb';

interface DiagramBlockProps {
  kind: DiagramKind;
  code: string;
  style?: CSSProperties;
}

/** A diagram in a frame. While it can't be drawn, its source stands there. */
export const DiagramBlock = memo(function DiagramBlock({ kind, code, style }: DiagramBlockProps) {
  useRegisterWideContent();
  const { t } = useTranslation();
  const hasPreview = useHasPreview();
  const box = useRef<HTMLDivElement>(null);
  const svg = useDiagram(kind, code, box);
  const [choice, setChoice] = useState<'preview' | 'source'>('preview');
  const [scale, setScale] = useState(1);
  const [isViewed, setViewed] = useState(false);
  const pan = usePan(DRAG_THRESHOLD_PX, () => setViewed(true));

  function resetView(): void {
    setScale(1);
    pan.center();
  }
  function view(event: MouseEvent): void {
    // A node may be a link, which would take the whole window elsewhere.
    event.preventDefault();
    // The end of a drag is a click too; a key's has no count.
    if (event.detail === 0) setViewed(true);
  }
  const [viewedSvg, setViewedSvg] = useState(svg);
  if (svg !== viewedSvg) {
    setViewedSvg(svg);
    setViewed(false);
    resetView();
  }

  const name = t(`preview.${kind}Title`);
  const background = kind === 'wavedrom' ? WAVEDROM_BACKGROUND : undefined;
  const isDrawn = svg && choice === 'preview';
  const zoom = (step: number) => setScale(clamp(scale + step, ZOOM.min, ZOOM.max));
  const openInPanel = () =>
    openPreview(`\`\`\`${kind}\n${code.trimEnd()}\n\`\`\``, 'markdown', {
      title: getTitle(name, code),
      editable: false,
    });
  const modeButton = (mode: typeof choice) => (
    <ActionButton label={t(`preview.${mode}`)} aria-pressed={choice === mode} onClick={() => setChoice(mode)}>
      {t(`preview.${mode}`)}
    </ActionButton>
  );

  return (
    <div ref={box} className="markdown-code-block markdown-diagram" dir="ltr" style={style} data-diagram={kind}>
      <div className="markdown-code-header">
        <div className="markdown-diagram-modes">
          <span>{`<${kind}>`}</span>
          {svg && (
            <>
              {modeButton('preview')}/{modeButton('source')}
            </>
          )}
        </div>
        <div className="markdown-content-actions">
          {isDrawn && (
            <>
              <ActionButton icon={ZoomOut} label={t('preview.zoomOut')} onClick={() => zoom(-ZOOM.step)} />
              <ActionButton icon={ZoomIn} label={t('preview.zoomIn')} onClick={() => zoom(ZOOM.step)} />
              <ActionButton icon={Scan} label={t('preview.zoomReset')} onClick={resetView} />
            </>
          )}
          {hasPreview && (
            <ActionButton icon={PanelRightOpen} label={t('preview.openInPanelTooltip')} onClick={openInPanel} />
          )}
          <ActionButton icon={Copy} label={t('common.copy')} onClick={() => copyAndTell(code)} />
        </div>
      </div>
      {isDrawn ? (
        <button
          type="button"
          className="markdown-diagram-area"
          aria-label={name}
          style={{ background }}
          {...pan.handlers}
          onClick={view}
        >
          <span style={{ translate: pan.translate, scale }} dangerouslySetInnerHTML={{ __html: svg }} />
        </button>
      ) : svg === undefined && kind === 'mermaid' && choice === 'preview' ? (
        <div className="markdown-image-status" role="status">
          <LoaderCircle size={14} className="loading" aria-hidden />
          {t('preview.loading')}
        </div>
      ) : (
        <pre>
          <code>
            <CodeSection code={code.trimEnd()} language={kind === 'wavedrom' ? 'json' : kind} />
          </code>
        </pre>
      )}
      <LazyBoundary onClose={() => setViewed(false)}>
        {isViewed && svg && (
          <SvgViewerModal svg={svg} ariaLabel={name} panelBackground={background} onClose={() => setViewed(false)} />
        )}
      </LazyBoundary>
    </div>
  );
});

function getTitle(name: string, code: string): string {
  const line = code.trim().split('\n', 1)[0]?.trim();
  return line ? `${name}: ${line.slice(0, TITLE_CHARS)}${line.length > TITLE_CHARS ? '...' : ''}` : name;
}
