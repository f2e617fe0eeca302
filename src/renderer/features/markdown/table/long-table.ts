import { clamp } from '../../../base/values/clamp.ts';
import { splitCells } from '../parsing/piped-table.ts';

/** Beyond this the browser needs more than a frame to fit the columns to every row. */
const LONG_TABLE_ROWS = 100;
const SHARE_LIMITS = { least: 8, most: 60 };

/** For a long table, each column's share of the width, judged by the first rows; nothing for a short one. */
export function getColumnShares(source: string): number[] | undefined {
  const [head = '', _dashes, ...rows] = source.split('\n', LONG_TABLE_ROWS + 3);
  if (rows.length <= LONG_TABLE_ROWS) return undefined;
  const sample = [head, ...rows.slice(0, LONG_TABLE_ROWS)].map(splitCells);
  return splitCells(head).map((_, column) => {
    const longest = Math.max(...sample.map((cells) => cells[column]?.length ?? 0));
    return clamp(longest, SHARE_LIMITS.least, SHARE_LIMITS.most);
  });
}
