const DATA = 'sheetData';

/**
 * Leaves out of a sheet's XML what no preview shows, since the library that reads it takes some kilobytes for each
 * cell. The first cell of the last row stays: it tells how far the sheet goes.
 */
export function cutSheet(xml: Buffer, maxCells: number): Buffer {
  const start = xml.indexOf(DATA);
  // Some programs write "x:row" for "row".
  const prefix = xml.toString('latin1', xml.lastIndexOf('<', start) + 1, start);
  const end = xml.lastIndexOf(`</${prefix}${DATA}>`);
  if (start < 0 || end < 0 || !/^(\w+:)?$/.test(prefix)) return xml;
  let cut = start;
  for (let cells = 0; cells <= maxCells; cells += 1) {
    cut = xml.indexOf(`<${prefix}c`, cut + 1);
    if (cut < 0 || cut > end) return xml;
  }
  const lastRow = xml.lastIndexOf(`<${prefix}row`, end);
  const firstCell = new RegExp(`^<${prefix}row[^>]*>\\s*<${prefix}c\\b[^>]*>.*?</${prefix}c>`, 's');
  const [cell = ''] = firstCell.exec(xml.toString('utf8', lastRow, lastRow + 4096)) ?? [];
  const rowEnd = `</${prefix}row>`;
  const rest = lastRow > cut && cell ? rowEnd + cell + rowEnd : rowEnd;
  return Buffer.concat([xml.subarray(0, cut), Buffer.from(rest), xml.subarray(end)]);
}
