import { useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react';
import { convertMathDelimiters } from '../math-delimiters.ts';
import { createBlockSplitter, isCostlyToGrow } from '../parsing/blocks.ts';
import { cutIntoPieces } from '../parsing/pieces.ts';
import { groupIntoSections } from '../parsing/sections.ts';

const LONG_TEXT_CHARS = 8_000;
const PIECE_CHARS = 2_000;

/** Drawn within a few frames, also on a busy machine. */
const STEP_CHARS = 2_000;
/** The share of what is missing that a step brings, for a text so long that it would otherwise take minutes. */
const STEP_SHARE = 0.1;

const FRAME_MS = 16;
const REST_PER_WORK = 5;
const LONGEST_REST_MS = 3_000;

/** The blocks to draw, in sections. A text that has streamed stays in its blocks, so that its end changes nothing on the screen. */
export function useBlocks(latest: string, isStreaming: boolean, allowHtml: boolean): string[][] {
  const startedAt = performance.now();
  const [hasStreamed, setHasStreamed] = useState(isStreaming);
  if (isStreaming && !hasStreamed) setHasStreamed(true);
  const [held, setHeld] = useState<{ source: string; restMs: number }>();
  const arrived = useSteps(latest, hasStreamed);
  const source = isStreaming && held ? held.source : arrived;
  const isComplete = !isStreaming && source.length === latest.length;

  const split = useMemo(() => createBlockSplitter(allowHtml), [allowHtml]);
  const sections = useMemo(() => {
    const text = convertMathDelimiters(source.replace(/\r\n?/g, '\n'));
    if (hasStreamed) return groupIntoSections(split(text, isComplete));
    return groupIntoSections(allowHtml ? [text] : cutFinishedText(text), 1);
  }, [source, isComplete, hasStreamed, allowHtml, split]);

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

/**
 * What has arrived while the window could not draw, or was hidden, comes in steps. Drawn at once, it would stop the
 * window for seconds, in which more arrives.
 */
function useSteps(latest: string, hasStreamed: boolean): string {
  const drawnLength = useRef(latest.length);
  const [, drawNext] = useReducer((count: number) => count + 1, 0);
  const missing = latest.length - drawnLength.current;
  const step = Math.max(STEP_CHARS, missing * STEP_SHARE);
  const end = hasStreamed && missing > step ? drawnLength.current + Math.ceil(step) : latest.length;

  const frame = useRef(0);
  useEffect(() => {
    if (end === latest.length) drawnLength.current = end;
    // It outlasts other drawings: more text may arrive in every frame.
    else
      frame.current ||= requestAnimationFrame(() => {
        frame.current = 0;
        drawnLength.current = Math.max(drawnLength.current, end);
        drawNext();
      });
  });
  useEffect(
    () => () => {
      cancelAnimationFrame(frame.current);
      frame.current = 0;
    },
    [],
  );
  return latest.slice(0, end);
}

function cutFinishedText(text: string): string[] {
  const pieces = text.length < LONG_TEXT_CHARS ? [] : cutIntoPieces(text, PIECE_CHARS);
  const hasNotes = pieces.some(({ earlierNotes }) => earlierNotes !== undefined);
  return pieces.length === 0 || hasNotes ? [text] : pieces.map((piece) => piece.text);
}
