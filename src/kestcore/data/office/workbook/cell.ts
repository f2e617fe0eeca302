import type { BorderStyle, Cell, Color, Style, Workbook } from '@jsfkit/types';
import { rgbToString, toRGBA } from '@jsfkit/utils';
import { format, formatColor, getFormatFromId } from 'numfmt';

const SIDES = ['Top', 'Right', 'Bottom', 'Left'] as const;
const FORMAT_OPTIONS = { throws: false, indexColors: true };
/** Excel's usual date, which it writes as the reader's country does. */
const SHORT_DATE = /^m\/d\/yy(?!y)/;
const SHORT_DATE_ID = 14;
const USUAL_FONT_SIZE = 11;

/** Draws the cells of a sheet. A large one has few looks, which `describeLooks` gives as a style sheet. */
export function createCellDrawer(workbook: Workbook, language?: string) {
  const looks = new Map<string, { name: string; css: string }>();

  function draw(cell: Cell) {
    const { v: value, s: styleIndex = 0, t: type } = cell;
    const style = workbook.styles?.[styleIndex] ?? {};
    const isNumber = typeof value === 'number';
    const alignment = isNumber ? 'end' : typeof value === 'boolean' || type === 'e' ? 'center' : '';
    // Red for what is negative, for example.
    const color = isNumber && formatColor(style.numberFormat ?? 'General', value, FORMAT_OPTIONS);
    const key = `${styleIndex} ${alignment} ${color}`;
    const look = looks.get(key) ?? { name: `look${looks.size}`, css: describeLook(style, workbook, alignment, color) };
    looks.set(key, look);
    const text = textOfCell(cell, workbook, language);
    // A number needs room: cut off, it would read as another one.
    const room = isNumber ? text.length * (style.fontSize ?? USUAL_FONT_SIZE) : 0;
    return { className: look.css && look.name, text, room };
  }

  const describeLooks = () =>
    [...looks.values()]
      // The name of a font is the document's own, and must not end the style sheet.
      .map(({ name, css }) => `.sheet .${name}{${css.replaceAll('<', '\\3c ')}}`)
      .join('\n');
  return { draw, describeLooks };
}

function describeLook(style: Style, { theme }: Workbook, usualAlignment: string, ownColor: unknown): string {
  const paint = (color: Color | undefined) => color && `#${rgbToString(toRGBA(color, theme?.colorScheme))}`;
  const declarations = {
    'font-family': style.fontFamily && `${JSON.stringify(style.fontFamily)}, sans-serif`,
    'font-size': style.fontSize && `${style.fontSize}pt`,
    'font-weight': style.bold && 'bold',
    'font-style': style.italic && 'italic',
    'text-decoration': style.underline && style.underline !== 'none' && 'underline',
    color: ownColor || paint(style.color),
    background: paint(style.fillColor),
    'text-align': /^(left|center|right|justify)/.exec(style.horizontalAlignment ?? '')?.[0] ?? usualAlignment,
    'vertical-align': style.verticalAlignment === 'center' ? 'middle' : style.verticalAlignment === 'top' && 'top',
    'white-space': style.wrapText && 'pre-wrap',
    ...Object.fromEntries(
      SIDES.map((side) => [
        `border-${side.toLowerCase()}`,
        toBorder(style[`border${side}Style`], paint(style[`border${side}Color`])),
      ]),
    ),
  };
  return Object.entries(declarations)
    .flatMap(([name, setting]) => (setting ? `${name}:${setting}` : []))
    .join(';');
}

/**
 * A program that writes formulas without their results leaves the sum to Excel: until then the formula stands there.
 * For a reader of no known language, a date begins with its year.
 */
export function textOfCell(
  { v: value, s: styleIndex = 0, f: formula }: Cell,
  { styles }: Workbook,
  language?: string,
): string {
  if (value === undefined || value === null) return formula === undefined ? '' : `=${formula}`;
  const pattern = styles?.[styleIndex]?.numberFormat?.replace(SHORT_DATE, () =>
    language ? getFormatFromId(SHORT_DATE_ID, language) : 'yyyy-mm-dd',
  );
  return format(pattern ?? 'General', value, { ...FORMAT_OPTIONS, locale: language });
}

function toBorder(style: BorderStyle | undefined, color = '#000'): string | undefined {
  if (!style || style === 'none') return undefined;
  if (style === 'double') return `3px double ${color}`;
  const width = style === 'thick' ? 3 : style.startsWith('medium') ? 2 : 1;
  // Between two cells a double line wins over the grid's solid one, and at this width it looks the same.
  return `${width}px ${width > 1 && /dash/i.test(style) ? 'dashed' : 'double'} ${color}`;
}
