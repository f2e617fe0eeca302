import { spawnSync } from 'node:child_process';
import { closeSync, existsSync, openSync, readSync } from 'node:fs';

const LOCALE_FOLDER = '/usr/lib/locale';
/** They are everywhere, without any file, and know no letters beyond ASCII. */
const BUILT_IN = ['C', 'POSIX'];
/** The archive begins with the names of all that it holds, and may have hundreds of megabytes. */
const ARCHIVE_NAMES_BYTES = 200_000;

/**
 * What the browser needs beside the person's own variables. With a locale that is missing or not installed, it misreads
 * every name beyond ASCII on Linux: it stores nothing below such a folder, and gives pages no such file.
 */
export function getLocaleVariables(): NodeJS.ProcessEnv {
  const { LANGUAGE, LC_ALL, LC_CTYPE, LC_MESSAGES, LANG } = process.env;
  const hasEncoding = !BUILT_IN.includes(LC_ALL || LC_CTYPE || LANG || 'C');
  if (process.platform !== 'linux' || (hasEncoding && areLocalesInstalled())) return {};
  // The browser's own texts stay in the language that it would have taken from the others.
  return { LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG };
}

/** One that cannot be had spoils them all. */
function areLocalesInstalled(): boolean {
  const names = Object.entries(process.env).flatMap(([name, value]) => (/^(LC_|LANG$)/.test(name) && value) || []);
  const archived = readArchivedNames();
  const isSeen = (name: string) =>
    BUILT_IN.includes(name) || existsSync(`${LOCALE_FOLDER}/${name}`) || archived.includes(`\0${name}\0`);
  if (names.every((name) => isSeen(name.replace(/\.utf-?8/i, '.utf8')))) return true;
  // This knows every other place and spelling, but would hold up each start by some 25 ms.
  return !spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stderr;
}

function readArchivedNames(): string {
  try {
    const archive = openSync(`${LOCALE_FOLDER}/locale-archive`, 'r');
    const start = Buffer.alloc(ARCHIVE_NAMES_BYTES);
    readSync(archive, start);
    closeSync(archive);
    return start.toString('latin1');
  } catch {
    // Many systems have none.
    return '';
  }
}
