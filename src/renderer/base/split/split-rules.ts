import { clamp } from '../values/clamp.ts';

export interface SplitLimits {
  /** "ratio": sizes are percentages of the container. */
  unit: 'ratio' | 'px';
  defaultWidth: number;
  minWidth: number;
  maxWidth: number;
  /** In pixels: a drag below this width collapses the region. */
  collapseThreshold?: number;
  collapsedWidth: number;
}

export interface SplitState {
  size: number;
  collapsed: boolean;
}

export function parseStoredSize(text: string | undefined, { defaultWidth, minWidth, maxWidth }: SplitLimits): number {
  const size = Number.parseFloat(text ?? '');
  return size >= minWidth && size <= maxWidth ? size : defaultWidth;
}

/** Where a drag stands after the edge moved outward by `deltaPx`. A region that collapses keeps its former size. */
export function dragSplit(start: SplitState, deltaPx: number, containerPx: number, limits: SplitLimits): SplitState {
  const { unit, minWidth, maxWidth, collapsedWidth } = limits;
  const threshold = unit === 'px' ? limits.collapseThreshold : undefined;
  const from = threshold !== undefined && start.collapsed ? collapsedWidth : start.size;
  const size = from + (unit === 'px' ? deltaPx : (deltaPx / containerPx) * 100);
  if (threshold !== undefined && size < threshold) return { size: start.size, collapsed: true };
  return { size: clamp(size, minWidth, maxWidth), collapsed: false };
}
