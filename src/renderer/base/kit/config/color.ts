const PLAIN_HEX = /^#[\da-f]{6}$/i;

/** Any CSS colour as hex digits, the form from which the kit can derive shades. Nothing for what is no colour. */
export function toHexColor(value: string): string | undefined {
  if (PLAIN_HEX.test(value)) return value;
  if (!CSS.supports('color', value)) return undefined;
  // Painting is the one way that works for every notation: names, oklch(), color-mix() and those to come.
  const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  if (!context) return undefined;
  context.fillStyle = value;
  context.fillRect(0, 0, 1, 1);
  const bytes = context.getImageData(0, 0, 1, 1).data;
  return `#${Array.from(bytes, toHexByte).join('')}`;
}

export function tint(hexColor: string, opacity: number): string {
  return hexColor.slice(0, 7) + toHexByte(Math.round(opacity * 255));
}

/** Black or white, whichever is easier to read on the fill. */
export function textColorOn(hexFill: string): string {
  const channel = (at: number) => (Number.parseInt(hexFill.slice(at, at + 2), 16) / 255) ** 2.2;
  const luminance = 0.2126 * channel(1) + 0.7152 * channel(3) + 0.0722 * channel(5);
  return luminance > 0.18 ? '#000000' : '#ffffff';
}

function toHexByte(byte: number): string {
  return byte.toString(16).padStart(2, '0');
}
