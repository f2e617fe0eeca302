import { useLayoutEffect, useRef } from 'react';
import type { HTMLRendererProps } from './page/props.ts';
import { drawPage, showPage } from './running-pages.ts';

/** Where the page of a tab is seen. The frame runs it, so that what was typed into it outlives this view. */
export function HtmlPage({ tabId, ...props }: HTMLRendererProps & { tabId: string }) {
  const slot = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (slot.current ? showPage(tabId, slot.current) : undefined), [tabId]);
  useLayoutEffect(() => drawPage(tabId, props));
  return <div ref={slot} style={{ display: 'contents' }} />;
}
