import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

const MAX_SINGLE_LINE_LENGTH = 800;
/** The way back needs this much room to spare, so that the layout does not flip with each letter. */
const SLACK_PX = 30;

/** Whether the text fits into one row between the buttons. */
export function useSingleLine(text: string, textRef: RefObject<HTMLElement | null>, isAllowed: boolean): boolean {
  const [fits, setFits] = useState(true);
  const rowWidth = useRef(0);
  const mayFit = isAllowed && text.length < MAX_SINGLE_LINE_LENGTH && !text.includes('\n');

  useLayoutEffect(() => {
    const area = textRef.current;
    if (!area || !mayFit) return;
    if (fits) rowWidth.current = area.clientWidth;
    setFits(!text || measureWidth(text, area) < rowWidth.current - (fits ? 0 : SLACK_PX));
  }, [text, textRef, mayFit, fits]);

  return mayFit && fits;
}

function measureWidth(text: string, area: HTMLElement): number {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return Number.POSITIVE_INFINITY;
  const { fontSize, fontFamily } = getComputedStyle(area);
  context.font = `${fontSize} ${fontFamily}`;
  return context.measureText(text).width;
}
