/** Of one sheet. */
export const MAX_CELLS = 100_000;

const DATA_END = '</sheetData>';

/**
 * Leaves out of a sheet's XML what no preview shows, since the library that reads it takes some kilobytes for each
 * cell. The first cell of the last row stays: it tells how far the sheet goes.
 */
export function cutSheet(xml: Buffer): Buffer {
  const end = xml.lastIndexOf(DATA_END);
  let cut = xml.indexOf('<sheetData');
  if (end < 0 || cut < 0) return xml;
  for (let cells = 0; cells <= MAX_CELLS; cells += 1) {
    cut = xml.indexOf('<c', cut + 1);
    if (cut < 0 || cut > end) return xml;
  }
  const lastRow = xml.lastIndexOf('<row', end);
  const [cell = ''] = /^<row[^>]*>\s*<c\b[^>]*>.*?<\/c>/s.exec(xml.toString('utf8', lastRow, lastRow + 4096)) ?? [];
  const rest = lastRow > cut && cell ? `</row>${cell}</row>` : '</row>';
  return Buffer.concat([xml.subarray(0, cut), Buffer.from(rest), xml.subarray(end)]);
}
