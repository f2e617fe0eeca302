import type { Element } from '@borgar/simple-xml';
import { NO_LIST } from '../repack.ts';

interface Level {
  /** Holds "%2" where the number of the second level stands. */
  text: string;
  format: string | undefined;
  isLegal: boolean;
  start: number;
  /** Begun anew after a number of the levels before this one, which counts from 0. */
  restartsBelow: number;
  /** Paragraphs of this style are on this level. */
  style: string | undefined;
  count?: number;
}

type Parts = Element | null | undefined;

type List = readonly (Level | undefined)[];

/** A paragraph may also hold what its settings were before a tracked change. */
const SETTINGS = /<w:pPr>(.*?)<\/w:pPr>(?!\s*<\/w:pPrChange>)/gs;
const FORMER_SETTINGS = /<w:pPrChange\b.*<\/w:pPrChange>/s;
const ROMAN = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 };

/**
 * Writes the numbers of clauses, headings and lists into the text of a Word document, which holds only the rules that
 * Word counts by. Bullets stay what they are.
 */
export function writeOutNumbers(document: string, numbering: Parts, styles: Parts): string {
  const listAll = (parent: Parts, tag: string, id: string) =>
    new Map(parent?.getElementsByTagName(tag).map((found) => [found.getAttribute(`w:${id}`) ?? '', found]));
  const definitions = listAll(numbering, 'abstractNum', 'abstractNumId');
  const uses = listAll(numbering, 'num', 'numId');
  if (uses.size === 0) return document;
  const styleById = listAll(styles, 'style', 'styleId');
  const lists = new Map<string, List>();
  const begun = new Set<string>();

  /** What a style says of numbers, or the one that it is based on. */
  function findInStyles(id: string | undefined, tag: string): string | undefined {
    const seen = new Set<string>();
    for (let next = id; next && !seen.has(next); next = valueIn(styleById.get(next), 'basedOn')) {
      seen.add(next);
      const value = valueIn(styleById.get(next), tag);
      if (value) return value;
    }
    return undefined;
  }

  function findList(numId: string): List {
    const use = uses.get(numId);
    const own = valueIn(use, 'abstractNumId') ?? '';
    // Some lists are kept in a style, which leads to another one.
    const kept = findInStyles(valueIn(definitions.get(own), 'numStyleLink'), 'numId');
    const id = kept === undefined ? own : (valueIn(uses.get(kept), 'abstractNumId') ?? '');
    const list = lists.get(id) ?? readLevels(definitions.get(id));
    lists.set(id, list);
    if (begun.has(numId)) return list;
    begun.add(numId);
    for (const change of use?.getElementsByTagName('lvlOverride') ?? []) {
      const level = list[Number(change.getAttribute('w:ilvl'))];
      const start = valueIn(change, 'startOverride');
      if (level && start) Object.assign(level, { start: Number(start), count: undefined });
    }
    return list;
  }

  return document.replace(SETTINGS, (all, content: string) => {
    const settings = content.replace(FORMER_SETTINGS, '');
    const find = (tag: string) => new RegExp(`<w:${tag}\\b[^<>]*\\sw:val="([^"]*)"`).exec(settings)?.[1];
    const style = find('pStyle');
    const numId = find('numId') ?? findInStyles(style, 'numId');
    if (!numId) return all;
    const list = findList(numId);
    const ofStyle = list.findIndex((level) => level?.style !== undefined && level.style === style);
    const index = Number(find('ilvl') ?? (ofStyle < 0 ? (findInStyles(style, 'ilvl') ?? 0) : ofStyle));
    const number = countOn(list, index);
    if (!number) return all;
    const text = number.replace(/[<&]/g, (sign) => `&#${sign.charCodeAt(0)};`);
    const others = settings.replace(/<w:numPr>.*?<\/w:numPr>/s, '');
    return `<w:pPr>${others}${NO_LIST}</w:pPr><w:r><w:t xml:space="preserve">${text} </w:t></w:r>`;
  });
}

function valueIn(element: Element | undefined, tag: string): string | undefined {
  return element?.getElementsByTagName(tag)[0]?.getAttribute('w:val') ?? undefined;
}

function readLevels(definition: Element | undefined): List {
  const levels: (Level | undefined)[] = [];
  for (const level of definition?.getElementsByTagName('lvl') ?? []) {
    const index = Number(level.getAttribute('w:ilvl'));
    levels[index] = {
      text: valueIn(level, 'lvlText') ?? '',
      format: valueIn(level, 'numFmt'),
      isLegal: level.getElementsByTagName('isLgl').length > 0,
      start: Number(valueIn(level, 'start') ?? 0),
      restartsBelow: Number(valueIn(level, 'lvlRestart') ?? index),
      style: valueIn(level, 'pStyle'),
    };
  }
  return levels;
}

/** The next number on a level, as it is shown; nothing for a bullet. */
function countOn(list: List, index: number): string | undefined {
  const level = list[index];
  if (!level || level.format === 'bullet') return undefined;
  level.count = (level.count ?? level.start - 1) + 1;
  for (const deeper of list.slice(index + 1)) if (deeper && index < deeper.restartsBelow) deeper.count = undefined;
  return level.text.replace(/%(\d)/g, (_, place) => {
    const counted = list[place - 1];
    return counted ? write(counted.count ?? counted.start, level.isLegal ? 'decimal' : counted.format) : '';
  });
}

/** In figures also where they are written out: "第三条" is as clear with a 3. */
function write(count: number, format = 'decimal'): string {
  if (format === 'none') return '';
  let written = String(count);
  if (format === 'decimalZero') return written.padStart(2, '0');
  // Word counts no further.
  if (count < 1 || count > 32_767) return written;
  // After "z" comes "aa", then "bb".
  if (format.endsWith('Letter')) written = String.fromCharCode(0x61 + ((count - 1) % 26)).repeat(Math.ceil(count / 26));
  if (format.endsWith('Roman')) written = writeRoman(count);
  return format.startsWith('upper') ? written.toUpperCase() : written;
}

function writeRoman(count: number): string {
  let [rest, written] = [count, ''];
  for (const [sign, value] of Object.entries(ROMAN)) {
    written += sign.repeat(rest / value);
    rest %= value;
  }
  return written;
}
