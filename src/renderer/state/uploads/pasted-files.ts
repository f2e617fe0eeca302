import { getExtensionWithDot } from '../files/file-names.ts';

const IMAGE_SUBTYPES = ['png', 'jpg', 'gif', 'webp', 'bmp', 'svg'];

/** The pasted files that are accepted, each under a name that tells it from the others. */
export function namePastedFiles(
  files: readonly File[],
  supportedExts: readonly string[],
  nextNumber: () => number,
  onRefused: (name: string) => void,
): File[] {
  const usedNames = new Set<string>();
  return files.flatMap((file) => {
    const isImage = file.type.startsWith('image/');
    const extension = getExtensionWithDot(file.name) || (isImage ? extensionForImageMime(file.type) : '');
    if (supportedExts.length > 0 && !supportedExts.includes(extension)) {
      console.warn(
        `Unsupported ${isImage ? `image type: ${file.type}` : `file type: ${file.name}`}, extension: ${extension}`,
      );
      onRefused(file.name || file.type);
      return [];
    }
    const wanted = isImage && isGenericPastedImageName(file.name) ? `image-${nextNumber()}${extension}` : file.name;
    const name = findFreeName(wanted, extension, usedNames);
    usedNames.add(name);
    return new File([file], name, { type: file.type || 'application/octet-stream' });
  });
}

/** Spreadsheets put a picture of the copied cells beside their text. Beside a copied file stands only its name or path. */
export function isPictureOfText(files: readonly File[], text: string): boolean {
  const [file, ...others] = files;
  if (!file?.type.startsWith('image/') || others.length > 0 || text.trim() === '') return false;
  return file.name === '' || !text.trimEnd().endsWith(file.name);
}

/** Copying a line takes its line break along, which nobody wants in a message. */
export function trimPastedText(text: string): string {
  const lineBreak = /[\r\n]/g;
  lineBreak.lastIndex = text.trimEnd().length;
  return text.slice(0, lineBreak.exec(text)?.index);
}

function isGenericPastedImageName(name: string): boolean {
  return /^$|^[a-z]?_?\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d|^image\.(png|jpe?g|gif|webp|bmp|svg)$/i.test(name);
}

function extensionForImageMime(type: string): string {
  const subtype = type.slice('image/'.length).replace('jpeg', 'jpg').replace('+xml', '');
  return `.${IMAGE_SUBTYPES.includes(subtype) ? subtype : 'png'}`;
}

function findFreeName(name: string, knownExtension: string, usedNames: ReadonlySet<string>): string {
  const dot = name.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, knownExtension];
  let free = name;
  for (let copy = 2; usedNames.has(free); copy += 1) free = `${stem}_${copy}${extension}`;
  return free;
}
