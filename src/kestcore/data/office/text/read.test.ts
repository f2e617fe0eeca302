import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pack, packLetter, packWorkbook } from '../../../../../test/support/office-files.ts';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import { readDocumentText } from './read.ts';

const folder = createTemporaryFolder();
after(folder.remove);

const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const field = `<w:fldSimple w:instr=" MERGEFIELD Name ">${run('«Name»')}</w:fldSimple>`;
const pronounced = `<w:r><w:ruby><w:rt>${run('とうきょう')}</w:rt><w:rubyBase>${run('東京')}</w:rubyBase></w:ruby></w:r>`;
const letter = await packLetter(
  `<w:p>${run('Dear ')}${field}${run(' in ')}${pronounced}</w:p>`,
  `<w:p><w:pPr><w:tabs><w:tab/></w:tabs></w:pPr>${run('Muster GmbH')}<w:r><w:tab/></w:r>${run('Tel. 030')}</w:p>`,
);

const level = (index: number, format: string, text: string, more = '') =>
  `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;
const clause = (text: string, settings: string) => `<w:p><w:pPr>${settings}</w:pPr>${run(text)}</w:p>`;
const at = (index: number, list = 1) => `<w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="${list}"/></w:numPr>`;
const contract = await packLetter(
  [
    clause('Rent', '<w:pStyle w:val="Part"/>'),
    clause('Amount', at(1)),
    clause('Taken out', `${at(1)}<w:rPr><w:del w:id="1"/></w:rPr>`).replace(/<w:r>.*<\/w:r>/, ''),
    `<w:p>${run('A note')}</w:p>`,
    clause('Date', `${at(1)}<w:pPrChange w:id="2"><w:pPr>${at(0)}</w:pPr></w:pPrChange>`),
    clause('Liability', '<w:pStyle w:val="Part"/>'),
    clause('Roof', at(1)),
    clause('tiles', at(2)),
    clause('Annex', at(0, 2)),
    `<w:p><m:oMath><m:f><m:num><m:r><m:t>a</m:t></m:r></m:num><m:den><m:r><m:t>b</m:t></m:r></m:den></m:f></m:oMath></w:p>`,
  ].join(''),
  '',
  '<w:style w:styleId="Part"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>',
  `<w:abstractNum w:abstractNumId="0">${level(0, 'upperRoman', '%1.', '<w:pStyle w:val="Part"/>')}${level(1, 'decimal', '%1.%2', '<w:isLgl/>')}${level(2, 'lowerLetter', '(%3)')}</w:abstractNum>
   <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>
   <w:num w:numId="2"><w:abstractNumId w:val="0"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="9"/></w:lvlOverride></w:num>`,
);

for (const { what, name, bytes, text } of [
  {
    what: 'a letter arrives with its names, and with what stands in its header',
    name: 'letter.docx',
    bytes: letter,
    text: '<p>Dear «Name» in 東京</p>\n\n[Headers and footers]\nMuster GmbH\tTel. 030\n',
  },
  {
    what: 'a byte behind the end of a document does not matter',
    name: 'with-a-byte-more.docx',
    bytes: Buffer.concat([letter, Buffer.from('\n')]),
    text: '<p>Dear «Name» in 東京</p>\n\n[Headers and footers]\nMuster GmbH\tTel. 030\n',
  },
  {
    what: 'a contract arrives with the numbers that Word shows, and with its formula',
    name: 'contract.docx',
    bytes: contract,
    text: '<p>I. Rent</p>\n<p>1.1 Amount</p>\n<p>A note</p>\n<p>1.2 Date</p>\n<p>II. Liability</p>\n<p>2.1 Roof</p>\n<p>(a) tiles</p>\n<p>IX. Annex</p>\n<p>(a)/(b)</p>\n',
  },
  {
    what: 'a slide’s diagram and chart are read with it',
    name: 'plan.pptx',
    bytes: await pack({
      'ppt/presentation.xml': '<p:presentation><p:sldId r:id="1"/></p:presentation>',
      'ppt/_rels/presentation.xml.rels': '<a><Relationship Id="1" Type="x/slide" Target="slides/1.xml"/></a>',
      'ppt/slides/1.xml': '<p:sld><a:p><a:r><a:t>Title</a:t></a:r></a:p></p:sld>',
      'ppt/slides/_rels/1.xml.rels':
        '<a><Relationship Type="x/diagramData" Target="../2.xml"/><Relationship Type="x/chart" Target="../3.xml"/></a>',
      'ppt/2.xml': '<dgm:pt><dgm:t><a:p><a:r><a:t>Plan</a:t></a:r></a:p></dgm:t></dgm:pt>',
      'ppt/3.xml':
        '<c:ser><c:cat><c:v>North</c:v><c:v>South</c:v></c:cat><c:val><c:v>1</c:v><c:v>2</c:v></c:val></c:ser>',
    }),
    text: '[Slide 1]\nTitle\nPlan\nNorth\tSouth\t\n1\t2\t\n',
  },
  {
    what: 'cells without an address are read where they stand',
    name: 'rates.xlsx',
    bytes: await packWorkbook(
      '<row><c><v>1</v></c><c><v>2</v></c></row><row r="4"/><row><c><v>3</v></c></row><row><c r="B6"><v>4</v></c></row>',
    ),
    text: '[Sheet Sales]\nA1: 1 | B1: 2\nA5: 3\nB6: 4\n',
  },
  {
    what: 'so are those that Microsoft’s library for programs writes, whose tags have a prefix',
    name: 'export.xlsx',
    bytes: await packWorkbook(
      '<x:row><x:c t="inlineStr"><x:is><x:t>Pears</x:t></x:is></x:c><x:c><x:v>2</x:v></x:c></x:row>',
    ),
    text: '[Sheet Sales]\nA1: Pears | B1: 2\n',
  },
  {
    what: 'dates and times in the formats of East Asian programs are no bare numbers',
    name: 'dates.xlsx',
    bytes: await packWorkbook(
      '<row><c s="0"><v>45292</v></c><c s="1"><v>45292</v></c><c s="2"><v>0.5</v></c><c s="2"><v>45292</v></c></row>',
      '<cellXfs><xf numFmtId="31"/><xf numFmtId="57"/><xf numFmtId="55"/></cellXfs>',
    ),
    text: '[Sheet Sales]\nA1: 2024年1月1日 | B1: 2024-01-01 | C1: 12:00:00 | D1: 2024/01/01\n',
  },
]) {
  test(what, async () => {
    writeFiles(folder.path, { [name]: bytes });
    assert.equal(await readDocumentText(join(folder.path, name), new AbortController().signal), text);
  });
}
