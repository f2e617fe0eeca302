import assert from 'node:assert/strict';
import { test } from 'node:test';
import iconv from 'iconv-lite';
import { decodeText } from './encoding.ts';

test('a few words are enough to tell how a text is encoded', async () => {
  for (const [encoding, ...texts] of [
    [
      'win1252',
      'Løn;3',
      'één twee',
      'Año nuevo, señor Núñez',
      'café crème à la carte',
      'São Paulo, ação',
      'Müller;3 €',
    ],
    ['win1250', 'Łódź, Kraków, żółć', 'Győr;Tőkés'],
    ['win1251', 'Имя;Город\nИван;3', 'id;name\n1;Иван'],
    ['win1253', 'Αθήνα;3'],
    ['win1255', 'שלום עולם'],
    ['win1256', 'مرحبا بالعالم'],
    ['shift_jis', '名前;住所', 'テスト'],
    ['gb18030', '季度报告', 'id,name\n1,张伟在上海'],
    ['big5', '張偉;臺北'],
    ['cp949', '김철수;서울'],
  ] as const) {
    for (const text of texts) assert.equal((await decodeText(iconv.encode(text, encoding)))?.text, text);
  }
});

test('a UTF-8 text with a damaged letter is taken for none in another encoding', async () => {
  for (const text of ['Müller, Jäger und Söhne', '季度报告', 'Имя и город']) {
    assert.equal(await decodeText(Buffer.concat([Buffer.from(text), Buffer.of(0xfc)])), undefined);
  }
});

test('a text with bytes that its encoding lacks is taken for none, as saving would change them', async () => {
  for (const [encoding, text] of [
    ['cp850', 'Bitte Schlüssel eingeben'],
    ['macintosh', 'Le café est très bon, ça va être la fête'],
  ] as const) {
    assert.equal(await decodeText(iconv.encode(text, encoding)), undefined);
  }
});
