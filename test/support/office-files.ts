import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';

const RELATIONSHIP = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

export function pack(parts: Record<string, string | Buffer>): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [name, content] of Object.entries(parts)) archive.addBuffer(Buffer.from(content), name);
  archive.end();
  return buffer(archive.outputStream);
}

/** A workbook of one sheet, with no more in it than it needs. */
export function packWorkbook(rows: string, styles = ''): Promise<Buffer> {
  return pack({
    '_rels/.rels': relate({ officeDocument: 'xl/workbook.xml' }),
    'xl/workbook.xml': '<workbook><sheets><sheet name="Sales" sheetId="1" r:id="worksheet"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels': relate({ worksheet: 'worksheets/sheet1.xml', styles: 'styles.xml' }),
    'xl/styles.xml': `<styleSheet>${styles}</styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
  });
}

/** A letter with a header, styles and numbered lists of its own. */
export function packLetter(paragraphs: string, header = '', styles = '', numbering = ''): Promise<Buffer> {
  const root = (name: string, content: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:v="urn:schemas-microsoft-com:vml" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math" xmlns:r="${RELATIONSHIP}">${content}</w:${name}>`;
  return pack({
    '[Content_Types].xml':
      '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/></Types>',
    '_rels/.rels': relate({ officeDocument: 'word/document.xml' }),
    'word/_rels/document.xml.rels': relate({
      styles: 'styles.xml',
      header: 'header1.xml',
      numbering: 'numbering.xml',
    }),
    'word/document.xml': root(
      'document',
      `<w:body>${paragraphs}<w:sectPr><w:headerReference w:type="default" r:id="header"/><w:pgMar w:top="1700" w:header="700"/></w:sectPr></w:body>`,
    ),
    'word/header1.xml': root('hdr', header),
    'word/styles.xml': root('styles', styles),
    'word/numbering.xml': root('numbering', numbering),
  });
}

function relate(targets: Record<string, string>): string {
  const entries = Object.entries(targets).map(
    ([type, target]) => `<Relationship Id="${type}" Type="${RELATIONSHIP}/${type}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${entries.join('')}</Relationships>`;
}
