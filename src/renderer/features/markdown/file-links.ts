export interface FileLocation {
  filePath: string;
  /** Counted from 1. */
  line?: number;
  column?: number;
  endLine?: number;
}

export interface LocalFileReference extends FileLocation {
  /** The reference written back in one form: the tooltip, and what is copied. */
  rawReference: string;
}

export type OpenLocalFile = (filePath: string, reference: LocalFileReference) => void;

interface FileAddress {
  filePath: string;
  hashLocation?: Pick<FileLocation, 'line' | 'endLine'>;
  hasInvalidHash?: true;
}

const LOCAL_PATHS = [
  /^[a-z]:[/\\]/i,
  /^\/(Users|home|tmp|private|var|mnt|Volumes)\//,
  // Elsewhere only an extension tells a file from the route of a web site.
  /^\/[^/]+\/.*\.[^/?#.]+$/,
];

/** The file on the user's machine that a link's address names, if it names one. */
export function parseLocalFileLink(address: string | undefined, fallback = ''): LocalFileReference | null {
  const parsed = parseFileUrl(decodeAddress((address || fallback).trim()));
  if (!parsed || parsed.hasInvalidHash) return null;
  const colonLocation = parseColonFileLocation(parsed.filePath);
  if (!parseFileUrl(colonLocation.filePath)) return null;
  const location = parsed.hashLocation ? { filePath: colonLocation.filePath, ...parsed.hashLocation } : colonLocation;
  return { ...location, rawReference: formatFileLocation(location, parsed.hashLocation ? 'hash' : 'colon') };
}

export function resolveFileLinkPath(address: string | undefined, fallback?: string): string | null {
  return parseLocalFileLink(address, fallback)?.filePath ?? null;
}

/** "L12", "L12:5" or "L10-L20"; empty without a line. */
export function formatLocationBadge({ line, column, endLine }: FileLocation): string {
  if (line === undefined) return '';
  if (endLine !== undefined) return `L${line}-L${endLine}`;
  return column === undefined ? `L${line}` : `L${line}:${column}`;
}

export function decodeAddress(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // A bare percent sign belongs to the name.
    return text;
  }
}

function parseFileUrl(text: string): FileAddress | null {
  if (!/^file:/i.test(text)) {
    const address = splitAtHash(text);
    return LOCAL_PATHS.some((pattern) => pattern.test(address.filePath)) ? address : null;
  }
  if (!URL.canParse(text)) return splitAtHash(text.replace(/^file::?\/\/?/i, ''));
  const { pathname, hash } = new URL(text);
  return toFileAddress(decodeAddress(pathname), hash ? decodeAddress(hash) : undefined);
}

function splitAtHash(text: string): FileAddress {
  const at = text.indexOf('#');
  return at < 0 ? toFileAddress(text) : toFileAddress(text.slice(0, at), text.slice(at));
}

function toFileAddress(path: string, hash?: string): FileAddress {
  const filePath = path.replace(/^\/(?=[a-z]:[/\\])/i, '');
  if (hash === undefined) return { filePath };
  const [, line, endLine] = /^#L(\d+)(?:-L(\d+))?$/.exec(hash) ?? [];
  if (!line) return { filePath, hasInvalidHash: true };
  return { filePath, hashLocation: { line: Number(line), ...(endLine && { endLine: Number(endLine) }) } };
}

function parseColonFileLocation(path: string): FileLocation {
  const [, filePath, line, column] = /^(.+?):(\d+)(?::(\d+))?$/.exec(path) ?? [];
  if (!filePath || !parseFileUrl(filePath)) return { filePath: path };
  return { filePath, line: Number(line), ...(column && { column: Number(column) }) };
}

function formatFileLocation(location: FileLocation, style: 'hash' | 'colon'): string {
  const badge = formatLocationBadge(location);
  if (!badge) return location.filePath;
  return location.filePath + (style === 'hash' ? `#${badge}` : `:${badge.slice(1)}`);
}
