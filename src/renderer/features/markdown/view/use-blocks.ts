import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { convertMathDelimiters } from '../math-delimiters.ts';
import { createBlockSplitter, isCostlyToGrow } from '../parsing/blocks.ts';
import { cutIntoPieces } from '../parsing/pieces.ts';
import { groupIntoSections } from '../parsing/sections.ts';

const LONG_TEXT_CHARS = 8_000;
const PIECE_CHARS = 2_000;

const FRAME_MS = 16;
const REST_PER_WORK = 5;
const LONGEST_REST_MS = 3_000;

/** The blocks to draw, in sections. A text that has streamed stays in its blocks, so that its end changes nothing on the screen. */
export function useBlocks(latest: string, isStreaming: boolean, allowHtml: boolean): string[][] {
  const startedAt = performance.now();
  const [hasStreamed, setHasStreamed] = useState(isStreaming);
  if (isStreaming && !hasStreamed) setHasStreamed(true);
  const [held, setHeld] = useState<{ source: string; restMs: number }>();
  const source = isStreaming && held ? held.source : latest;

  const split = useMemo(() => createBlockSplitter(allowHtml), [allowHtml]);
  const sections = useMemo(() => {
    const text = convertMathDelimiters(source.replace(/\r\n?/g, '\n'));
    if (hasStreamed) return groupIntoSections(split(text, !isStreaming));
    return groupIntoSections(allowHtml ? [text] : cutFinishedText(text), 1);
  }, [source, isStreaming, hasStreamed, allowHtml, split]);

  // Some texts can't be cut small: one with footnotes, a very long quotation. They grow in fewer, larger steps.
  useLayoutEffect(() => {
    const workMs = performance.now() - startedAt;
    if (!isStreaming || held || workMs <= FRAME_MS || !isCostlyToGrow(sections.at(-1)?.at(-1) ?? '')) return;
    setHeld({ source, restMs: Math.min(workMs * REST_PER_WORK, LONGEST_REST_MS) });
  });

  useEffect(() => {
    if (!held) return;
    const timer = setTimeout(() => setHeld(undefined), held.restMs);
    return () => clearTimeout(timer);
  }, [held]);

  return sections;
}

function cutFinishedText(text: string): string[] {
  const pieces = text.length < LONG_TEXT_CHARS ? [] : cutIntoPieces(text, PIECE_CHARS);
  const hasNotes = pieces.some(({ earlierNotes }) => earlierNotes !== undefined);
  return pieces.length === 0 || hasNotes ? [text] : pieces.map((piece) => piece.text);
}
