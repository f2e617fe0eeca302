export const NAVIGATION_HISTORY_LIMIT = 50;

/** The pages that back and forward walk through, and the place among them. */
export interface Visits {
  paths: readonly string[];
  index: number;
}

export function recordVisit(visits: Visits, path: string, isReplacement: boolean): Visits {
  const { paths, index } = visits;
  if (paths[index] === path) return visits;
  if (!isReplacement) {
    const kept = [...paths.slice(0, index + 1), path].slice(-NAVIGATION_HISTORY_LIMIT);
    return { paths: kept, index: kept.length - 1 };
  }
  // A redirect may end on a neighbour's page; a step between such twins would seem to do nothing.
  const before = paths.slice(0, paths[index - 1] === path ? index - 1 : index);
  const after = paths.slice(paths[index + 1] === path ? index + 2 : index + 1);
  return { paths: [...before, path, ...after], index: before.length };
}
