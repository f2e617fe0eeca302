import assert from 'node:assert/strict';
import { test } from 'node:test';
import iconv from 'iconv-lite';
import { decodeText, encodeText } from './encoding.ts';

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
      'Küche;21 °C\nBad;24 °C\nFlur;18 °C',
      'The tank holds 5 m³.',
      'Irène;3\nPaul;4',
      '¿Cómo está usted?',
      'Ma sœur aînée',
      'Núñez, Ångström, Müller, François',
      'Calle Mayor, Nº 5',
      'Revenue (£m);3',
      'as was seen before¹',
      'García;30 m³\nMaría;5 m³\nSofía;8 m³',
      'Nom;Âge',
      '12 août;3\n13 août;4',
      '¶ 3 of São Paulo',
      'regulært 9×11',
      'Köln and a crème brûlée',
      'Hämäläinen, Sigurður, Lebœuf',
      'Il gatto è nero.\n“È vero”',
      'echo ¦¦¦¦¦+ ¦¦+\necho Bitte Schlüssel eingeben',
    ],
    ['win1250', 'Łódź, Kraków, żółć', 'Győr;Tőkés', 'Jméno;Příjmení', 'Říčany;21 °C'],
    ['win1254', 'İstanbul;Kadıköy', 'Kırşehir;21 °C'],
    ['win1257', 'Šiauliai, Kėdainiai', 'Rīga;Jūrmala;Cēsis'],
    [
      'win1251',
      'Имя;Город\nИван;3',
      'id;name\n1;Иван',
      'Кухня;21 °C\nЗал;24 °C',
      'Иванов И.И.;5\nПетров П.П.;4',
      'ГАЙКА ЛАТУННАЯ;8 шт\nБОЛТ СТАЛЬНОЙ;5 шт',
      'Назва;Дії\nСтіл;3',
      'НАСОС;5 Н·М',
      '¦N¦НАИМЕНОВАНИЕ¦КОЛ-ВО¦\n¦1¦ГАЙКА¦5¦',
      '°°°°°°°°\nВведите пароль',
    ],
    ['cp866', 'rem Резервная копия документов\nset DST=D:\\\necho Копирование файлов, подождите...'],
    ['win1253', 'Αθήνα;3'],
    ['win1255', 'שלום עולם'],
    ['win1256', 'مرحبا بالعالم'],
    ['shift_jis', '名前;住所', 'テスト', '38;個\n69;枚', '山崎直美,ﾔﾏｻﾞｷ ﾅｵﾐ,033-4164\n斎藤和也,ｻｲﾄｳ ｶｽﾞﾔ,074-4896'],
    ['gb18030', '季度报告', 'id,name\n1,张伟在上海', '曹子欣\n孟瑾瑜\n史沐辰'],
    ['big5', '張偉;臺北', '1;燁霖 汪;英文'],
    ['cp949', '김철수;서울', '제품;가격\nWindows® 정품;30 €\n사과;5 €'],
  ] as const) {
    for (const text of texts) assert.equal((await decodeText(iconv.encode(text, encoding)))?.text, text);
  }
});

test('so are a few comments in a long program', async () => {
  const code = 'static int count = 0; // number of tries\n'.repeat(15);
  for (const [encoding, ...comments] of [
    ['win1252', 'Zähler zurücksetzen', 'für später'],
    ['win1252', 'il totale è già noto', 'non è più valido'],
    ['win1250', 'Když vyprší čas', 'vrátit chybu, vyčkat příště'],
    ['win1250', 'liczba błędów', 'nie można otworzyć połączenia'],
    ['win1250', 'Ha lejárt az idő', 'hiba, következő küldés'],
    ['win1250', 'kad istekne vrijeme', 'vrati grešku, počni ispočetka'],
    ['win1254', 'Süre dolduğunda', 'hatayı göster, çıkış değeri'],
    ['win1251', 'сбросить счётчик', 'на потом'],
    ['gb18030', '串口初始化', '重新开始计数'],
    ['big5', '重新開始計數', '串列埠初始化'],
    ['cp949', '카운터 초기화', '나중에 사용'],
    ['shift_jis', 'カウンタを初期化', '後で使う'],
  ] as const) {
    const text = comments.map((comment) => `${code}/* ${comment} */\n`).join('');
    assert.equal((await decodeText(iconv.encode(text, encoding)))?.text, text);
  }
});

test('a text with damaged letters can be read, and saved only once they are replaced', async () => {
  for (const text of ['Müller, Jäger und Söhne', '季度报告', 'Имя и город']) {
    const read = await decodeText(Buffer.concat([Buffer.from(text), Buffer.of(0xff, 0x0a)]));
    assert.equal(read?.text, `${text}\ufffd\n`);
    await assert.rejects(encodeText(`${read.text}more`, read), /damaged/);
    assert.deepEqual(await encodeText(text, read), Buffer.from(text));
  }
  for (const [encoding, text] of [
    ['cp850', 'Bitte Schlüssel eingeben'],
    ['macintosh', 'Le café est très bon, ça va être la fête'],
  ] as const) {
    const read = await decodeText(iconv.encode(text, encoding));
    assert.equal(read?.text, text.replace(/\P{ASCII}/gu, '\ufffd'));
  }
  assert.equal(await decodeText(Buffer.from('789c4b4c4a0600024d01270f', 'hex')), undefined);
});

test('a text that is taken for another alphabet keeps its bytes when a plain line of it is changed', async () => {
  const text = (drive: string) => `# Резервная копия документов\nTARGET=${drive}\n`;
  const read = await decodeText(iconv.encode(text('D'), 'koi8-r'));
  const saved = await encodeText(String(read?.text.replace('=D', '=E')), read);
  assert.deepEqual(saved, iconv.encode(text('E'), 'koi8-r'));
});

test('a text in UTF-16 that comes back without its mark is still a text', async () => {
  for (const encoding of ['UTF-16LE', 'UTF-16BE']) {
    for (const text of ['Größe\r\n', '\uFEFFGröße\r\n']) {
      const saved = await encodeText(text, { encoding });
      assert.deepEqual(await decodeText(saved), { text: '\uFEFFGröße\r\n', encoding });
    }
  }
});
