/*
 * Draws markdown, also while it is still arriving, inside a shadow root. The text is split into
 * sections of blocks, and sections before a moving start index are left out, so that the end of a
 * long text is there first. Options, the streaming state and a way to report wide content go down
 * by context, while each section gets its blocks and the plugins for raw HTML directly.
 */
import { memo, type Ref, useCallback, useMemo, useState } from 'react';
import { findDirection } from '../../base/values/text.ts';
import { MarkdownStreamingContext, WideContentContext } from './contexts.ts';
import { createModuleHook } from './view/lazy-module.ts';
import { MarkdownSection } from './view/MarkdownSection.tsx';
import { type ElementOptions, ElementOptionsContext } from './view/options.ts';
import { ShadowView } from './view/ShadowView.tsx';
import { useBlocks } from './view/use-blocks.ts';
import { useEndFirst } from './view/use-end-first.ts';

/** While a text grows, keep `codeStyle` and the functions the same: a new one draws all code and links again. */
export interface MarkdownViewProps extends ElementOptions {
  children?: string;
  /** The text is still arriving. */
  streaming?: boolean;
  className?: string;
  /** Receives the body inside the shadow root. */
  onRef?: Ref<HTMLDivElement>;
  /** Raw HTML is sanitised and drawn, instead of shown as text. */
  allowHtml?: boolean;
}

/**
 * Kept outside the component, so that renders share one object.
 */
const ROOT_STYLE = { width: '100%', minWidth: 0 };
const useRawHtml = createModuleHook(() => import('./parsing/raw-html.ts'));

export const MarkdownView = memo(function MarkdownView(props: MarkdownViewProps) {
  const {
    children = '',
    streaming = false,
    allowHtml = false,
    codeStyle,
    hiddenCodeCopyButton,
    onLocalFileLink,
    findNeighbour,
  } = props;
  const sections = useBlocks(children, streaming, allowHtml);
  // The index of the first section to draw. Sections keep their index as key, so adding earlier
  // ones doesn't mount the later ones again.
  const leftOut = useEndFirst(sections.length);
  // Undefined as long as the hook hands over no module; the sections are then given no HTML
  // plugins.
  const htmlPlugins = useRawHtml(allowHtml)?.RAW_HTML_PLUGINS;
  // The object lives as long as its four members stay the same. A growing text therefore leaves
  // the context value alone, and its readers aren't drawn again on that account.
  const options = useMemo(
    () => ({ codeStyle, hiddenCodeCopyButton, onLocalFileLink, findNeighbour }),
    [codeStyle, hiddenCodeCopyButton, onLocalFileLink, findNeighbour],
  );
  // A count and not a flag, because several wide elements can be present: when one of two goes, 1
  // is left and the attribute stays. At 0 the value is undefined, which removes the attribute.
  const [wideCount, setWideCount] = useState(0);
  // Returns its own undo, which the caller has to run exactly once. The updates work on the
  // current count, so several in one batch add up, and the empty dependency list keeps the context
  // value the same.
  const registerWideContent = useCallback(() => {
    setWideCount((count) => count + 1);
    return () => setWideCount((count) => count - 1);
  }, []);

  return (
    <div className={props.className} style={ROOT_STYLE} data-wide-content={wideCount > 0 || undefined}>
      <WideContentContext value={registerWideContent}>
        <MarkdownStreamingContext value={streaming}>
          <ElementOptionsContext value={options}>
            <ShadowView>
              <div ref={props.onRef} className="markdown-shadow-body" dir={findDirection(children)}>
                {sections.map(
                  (blocks, index) =>
                    index >= leftOut && (
                      <MarkdownSection
                        key={index}
                        blocks={blocks}
                        isLast={index === sections.length - 1}
                        isStreaming={streaming}
                        htmlPlugins={htmlPlugins}
                      />
                    ),
                )}
              </div>
            </ShadowView>
          </ElementOptionsContext>
        </MarkdownStreamingContext>
      </WideContentContext>
    </div>
  );
});
