import { Fragment, useLayoutEffect, useRef } from 'react';
import styles from './HighlightLayer.module.css';

const COPIED_PROPERTIES = [
  ...['direction', 'font-family', 'font-size', 'font-style', 'font-weight', 'letter-spacing', 'line-height'],
  ...['padding', 'tab-size', 'text-align', 'text-indent', 'text-transform', 'word-spacing', 'unicode-bidi'],
];

interface HighlightLayerProps {
  text: string;
  /** In order, and apart from each other. */
  ranges: readonly { start: number; end: number }[];
}

/** A text area cannot colour part of its text, so that of the one after this layer turns clear and a copy shows through. */
export function HighlightLayer({ text, ranges }: HighlightLayerProps) {
  const layerRef = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const layer = layerRef.current;
    const area = layer?.nextElementSibling;
    if (!layer || !(area instanceof HTMLTextAreaElement)) return;
    const align = () => alignLayer(layer, area);
    align();
    const observer = new ResizeObserver(align);
    observer.observe(area);
    area.addEventListener('scroll', align);
    return () => {
      observer.disconnect();
      area.removeEventListener('scroll', align);
    };
  });

  return (
    <div ref={layerRef} className={styles.layer} translate="no" aria-hidden>
      {ranges.map(({ start, end }, index) => (
        <Fragment key={start}>
          {text.slice(ranges[index - 1]?.end ?? 0, start)}
          <mark>{text.slice(start, end)}</mark>
        </Fragment>
      ))}
      {/* The space gives a line break at the end its line. */}
      {`${text.slice(ranges.at(-1)?.end)}\u200b`}
    </div>
  );
}

function alignLayer(layer: HTMLElement, area: HTMLTextAreaElement): void {
  const computed = getComputedStyle(area);
  for (const name of COPIED_PROPERTIES) layer.style.setProperty(name, computed.getPropertyValue(name));
  Object.assign(layer.style, {
    left: `${area.offsetLeft + area.clientLeft}px`,
    top: `${area.offsetTop + area.clientTop}px`,
    width: `${area.clientWidth}px`,
    height: `${area.clientHeight}px`,
  });
  layer.scrollTo(area.scrollLeft, area.scrollTop);
}
