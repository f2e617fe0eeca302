import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readSampleDocument } from '../../../../../test/support/preview-page.ts';
import { readPdf } from './pdf.ts';

/** One page, with each text at its place. "C" is a font for Chinese that is not part of the file. */
function makePdf(texts: readonly (readonly [x: number, y: number, text: string, font?: 'C'])[]): Buffer {
  const content = texts.map(([x, y, text, font = 'F']) => {
    const string = font === 'C' ? `<${Buffer.from(text, 'utf16le').swap16().toString('hex')}>` : `(${text})`;
    return `BT /${font} 10 Tf 1 0 0 1 ${x} ${y} Tm ${string} Tj ET\n`;
  });
  const song = '/Type /Font /BaseFont /STSong-Light';
  const objects = [
    '/Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R] >>',
    '/Type /Pages /Kids [3 0 R] /Count 1',
    '/Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents 9 0 R /Annots [4 0 R 5 0 R] /Resources << /Font << /F 6 0 R /C 7 0 R >> >>',
    '/Type /Annot /Subtype /Widget /FT /Tx /T (IBAN) /V (DE89) /Rect [0 0 9 9] /P 3 0 R',
    '/Type /Annot /Subtype /Widget /FT /Tx /T (Empty) /Rect [0 0 9 9] /P 3 0 R',
    '/Type /Font /Subtype /Type1 /BaseFont /Helvetica',
    `${song} /Subtype /Type0 /Encoding /UniGB-UCS2-H /DescendantFonts [8 0 R]`,
    `${song} /Subtype /CIDFontType0 /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >>`,
    `/Length ${content.join('').length} >> stream\n${content.join('')}endstream << `,
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj << ${object} >> endobj\n`);
  return Buffer.from(`%PDF-1.7\n${body.join('')}trailer << /Root 1 0 R >>\n%%EOF`);
}

test('a PDF is read with its Chinese letters, its columns and what was filled into its form', async () => {
  const text = await readPdf(
    makePdf([
      [50, 700, '季度报告', 'C'],
      [50, 680, 'Rent'],
      [200, 680, '100'],
      [50, 660, 'Salary'],
      [300, 660, '200'],
      [200, 640, '300'],
    ]),
  );
  const [title, chinese, ...lines] = text.split('\n');
  assert.deepEqual([title, chinese], ['[Page 1]', '季度报告']);
  const [rent = '', salary = '', other = ''] = lines;
  assert.ok(rent.indexOf('100') === other.indexOf('300') && salary.indexOf('200') > rent.length + 5, text);
  assert.match(text, /\n\[Filled into the form\]\nIBAN: DE89\n$/);
});

test('Arabic and Hebrew as browsers print them, from left to right in pieces, come in reading order', async () => {
  assert.equal(
    await readPdf(readSampleDocument('right-to-left.pdf')),
    '[Page 1]\nالسعر 250 ريال من شركة Acme Ltd اليوم\nהמחיר הוא 250 שקל (כולל מע"מ)\nThe words שלום עולם in English\n',
  );
});

test('a PDF that asks for a password is told as such', async () => {
  const key = '<'.concat('41'.repeat(32), '>');
  const lock = `/ID [(a) (a)] /Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O ${key} /U ${key} >>`;
  const pdf = makePdf([]).toString('latin1').replace('/Root 1 0 R', `/Root 1 0 R ${lock}`);
  await assert.rejects(readPdf(Buffer.from(pdf)), /^Error: It is protected by a password$/);
});
