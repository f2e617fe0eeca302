import { parseUrl } from '../../../common/values.ts';
import { decodeAddress } from '../../state/files/document-addresses.ts';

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
  const { filePath, hashLocation, hasInvalidHash } = parseFileUrl((address || fallback).trim());
  const colonLocation = parseColonFileLocation(filePath);
  if (hasInvalidHash || !isLocalPath(colonLocation.filePath)) return null;
  const location = hashLocation ? { filePath: colonLocation.filePath, ...hashLocation } : colonLocation;
  return { ...location, rawReference: formatFileLocation(location, hashLocation ? 'hash' : 'colon') };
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

function parseFileUrl(text: string): FileAddress {
  const url = /^file:/i.test(text) && parseUrl(text);
  if (url) return toFileAddress(url.pathname, url.hash);
  // A "#" with a slash after it belongs to the path: a folder may be called "C#".
  const whole = text.replace(/^file::?\/\/?/i, '');
  const [, path = '', hash] = /^(.*?)(#[^/\\]*)?$/s.exec(whole) ?? [];
  return hash && isPartOfName(path, hash) ? toFileAddress(whole) : toFileAddress(path, hash);
}

/** A file may be called "Part #2.md", and agents seldom encode that. */
function isPartOfName(path: string, hash: string): boolean {
  const endsInExtension = (text: string) => /\.\w+$/.test(text);
  return !/^#L\d*(-L\d+)?$/.test(hash) && (endsInExtension(hash) || !endsInExtension(path));
}

/** Each part is decoded on its own: an encoded "#" is part of a name. */
function toFileAddress(path: string, hash = ''): FileAddress {
  const filePath = decodeAddress(path).replace(/^\/(?=[a-z]:[/\\])/i, '');
  if (!hash) return { filePath };
  const [, line, endLine] = /^#L(\d+)(?:-L(\d+))?$/.exec(decodeAddress(hash)) ?? [];
  if (!line) return { filePath, hasInvalidHash: true };
  return { filePath, hashLocation: { line: Number(line), ...(endLine && { endLine: Number(endLine) }) } };
}

function isLocalPath(path: string): boolean {
  return LOCAL_PATHS.some((pattern) => pattern.test(path));
}

function parseColonFileLocation(path: string): FileLocation {
  const [, filePath, line, column, endLine] = /^(.+?):(\d+)(?::(\d+)|-(\d+))?$/.exec(path) ?? [];
  if (!filePath || !isLocalPath(filePath)) return { filePath: path };
  return {
    filePath,
    line: Number(line),
    ...(column && { column: Number(column) }),
    ...(endLine && { endLine: Number(endLine) }),
  };
}

function formatFileLocation(location: FileLocation, style: 'hash' | 'colon'): string {
  const badge = formatLocationBadge(location);
  if (!badge) return location.filePath;
  return location.filePath + (style === 'hash' ? `#${badge}` : `:${badge.replaceAll('L', '')}`);
}
