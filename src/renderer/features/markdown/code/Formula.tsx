/*
 * Draws a formula from markup that is made elsewhere, and shows its source until that is there.
 * Null markup leads to the fallback.
 */
import { type ReactNode, use, useState } from 'react';
import { MarkdownStreamingContext } from '../contexts.ts';
import { MISTAKE_COLOR } from '../drawing/order.ts';
import { useDrawing } from '../drawing/use-drawing.ts';

export function Formula({ tex, isDisplay, fallback }: { tex: string; isDisplay: boolean; fallback: ReactNode }) {
  const markup = useDrawing({ kind: 'formula', source: tex, isDisplay })?.markup;
  // Half a command is a mistake, until its end arrives.
  const isHalfWritten = use(MarkdownStreamingContext) && markup?.includes(MISTAKE_COLOR);
  // Holds the last markup worth showing. Setting it during render makes React render again at
  // once, before the older formula is painted; the comparison with the current value ends that
  // loop.
  const [shown, setShown] = useState(markup);
  if (markup !== shown && !isHalfWritten) setShown(markup);

  if (shown === null) return fallback;
  const delimiter = isDisplay ? '$$' : '$';
  const source = delimiter + tex.trim() + delimiter;
  if (shown === undefined) return source;
  return (
    <span className="formula" dir="ltr">
      <span className="formula-source" hidden>
        {source}
      </span>
      <span dangerouslySetInnerHTML={{ __html: shown }} />
    </span>
  );
}
