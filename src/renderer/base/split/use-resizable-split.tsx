import { useState } from 'react';
import { readStored, writeStored } from '../platform/local-storage.ts';
import { dispatchPageEvent } from '../platform/page-events.ts';
import { SplitHandle, type SplitHandleOptions } from './SplitHandle.tsx';
import { dragSplit, parseStoredSize, type SplitLimits } from './split-rules.ts';

export interface SplitOptions extends Partial<SplitLimits> {
  storageKey?: string;
  /** Owned by the caller, who hears of changes through `onCollapsedChange`. */
  collapsed?: boolean;
  onCollapsedChange?(collapsed: boolean): void;
}

const DEFAULT_LIMITS: SplitLimits = { unit: 'ratio', defaultWidth: 50, minWidth: 20, maxWidth: 80, collapsedWidth: 0 };

/** One size that the person changes by dragging a handle. Only where a drag ends is it stored. */
export function useResizableSplit({ storageKey, collapsed = false, onCollapsedChange, ...given }: SplitOptions = {}) {
  const limits = { ...DEFAULT_LIMITS, ...given };
  const [size, setSize] = useState(() => parseStoredSize(storageKey && readStored(storageKey), limits));

  function show(next: number): void {
    setSize(next);
    dispatchPageEvent('preview-panel-resize', { ratio: next });
  }

  function commit(next: number): void {
    show(next);
    if (storageKey) writeStored(storageKey, String(next));
  }

  function resize(deltaPx: number, containerPx: number, isFinal: boolean): void {
    // A window that has shrunk shows less than the size, and the drag starts from what is shown.
    const next = dragSplit({ size: Math.min(size, limits.maxWidth), collapsed }, deltaPx, containerPx, limits);
    if (isFinal && !next.collapsed) commit(next.size);
    else show(next.size);
    if (limits.collapseThreshold !== undefined) onCollapsedChange?.(next.collapsed);
  }

  function reset(): void {
    commit(limits.defaultWidth);
    onCollapsedChange?.(false);
  }

  function createDragHandle(options: SplitHandleOptions = {}) {
    return <SplitHandle {...options} size={size} limits={limits} onResize={resize} onReset={reset} />;
  }

  return { splitRatio: size, setSplitRatio: commit, dragHandle: createDragHandle(), createDragHandle };
}
