import { getExtensionWithDot, getLastSegment } from './file-names.ts';

const PROGRAM_EXTENSIONS = new Set(
  `.exe .com .scr .pif .cpl .msi .msc .bat .cmd .ps1 .js .jse .vbs .vbe .wsf .wsh .hta .reg .lnk .url .scf
   .app .command .tool .terminal .workflow .pkg .fileloc .inetloc .desktop .appimage .run .bin .sh .jar .py .pyw`.split(
    /\s+/,
  ),
);

/** Asked to open such a file, some system runs it. One without an extension may be a program too. */
export function mayBeProgram(path: string): boolean {
  // Windows ignores dots and blanks at the end of a name.
  const extension = getExtensionWithDot(getLastSegment(path).replace(/[. ]+$/, ''));
  return extension === '' || PROGRAM_EXTENSIONS.has(extension);
}
