export interface Size {
  width: number;
  height: number;
}

const SVG_TAG = /<svg\b[^>]*>/i;
const STYLE = /\sstyle="([^"]*)"/i;

/** By the first tag's view box, else by its width and height in pixels. */
export function getSvgSize(svg: string): Size | null {
  const tag = SVG_TAG.exec(svg)?.[0] ?? '';
  const read = (name: string) => new RegExp(`\\s${name}=["']([^"']*)["']`, 'i').exec(tag)?.[1]?.trim() ?? '';
  const box = read('viewBox').split(/\s+/).map(Number);
  const given = ['width', 'height'].map((name) => Number(read(name).replace(/px$/, '')));
  const [width, height] = [box.length === 4 ? box.slice(2) : [], given].find(isPositivePair) ?? [];
  return width && height ? { width, height } : null;
}

/** No wider than its parent, and never blown up. */
export function fitSvgToWidth(svg: string): string {
  const size = getSvgSize(svg);
  const added = `max-width: ${size ? `min(100%, ${size.width}px)` : '100%'}; height: auto; display: block`;
  return svg.replace(SVG_TAG, (tag) => restyle(tag, (declarations) => [...declarations, added]));
}

/** Fills whatever box it is given. */
export function normalizeSvgForFit(svg: string): string {
  return svg.replace(SVG_TAG, (tag) =>
    restyle(tag, (declarations) => [
      ...declarations.filter((declaration) => !/^max-width\s*:/i.test(declaration)),
      ...(/\sviewBox=/i.test(tag) ? ['width: 100%; height: 100%'] : []),
    ]),
  );
}

function isPositivePair(numbers: number[]): boolean {
  return numbers.length === 2 && numbers.every((value) => value > 0);
}

function restyle(tag: string, change: (declarations: string[]) => string[]): string {
  const declarations = (STYLE.exec(tag)?.[1] ?? '').split(';').map((declaration) => declaration.trim());
  const style = change(declarations.filter(Boolean)).join('; ');
  const attribute = style && ` style="${style}"`;
  return STYLE.test(tag) ? tag.replace(STYLE, () => attribute) : tag.replace(/\/?>$/, (end) => attribute + end);
}
