import { randomInt } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  fdatasyncSync,
  ftruncateSync,
  openSync,
  readSync,
  renameSync,
} from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { errorMessage } from '../../../common/values.ts';

/*
 * SQLite keeps what was written last in a log beside the database, and the log does not say whose it is. Beside a backup
 * that was put back after a crash, or in a copy that was made while we wrote, it would be read all the same, and damage
 * the database. So the first page of a database holds a number, which is another one each time that the log begins anew,
 * and each log begins with that page.
 */

/** Where SQLite's formats hold what is read here. */
const NUMBER_IN_PAGE = 68;
const PAGE_SIZE_IN_LOG = 8;
const SALTS_IN_LOG = 16;
const SALTS_IN_FRAME = 8;
const SALTS_BYTES = 8;
const LOG_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;

/** As SQLite has it. */
const PAGES_BEFORE_WRITING_BACK = 1_000;
/** All that has come in between is written back at once, and holds up every answer for so long. */
const CHECK_AFTER_MS = 50;
/** A full disk, or somebody who reads the database, is not gone at once, and each try holds up everybody. */
const REST_MS = 1_000;

/** To be called before SQLite opens the database, which reads the log at once. */
export function setForeignLogAside(path: string): void {
  if (!existsSync(logOf(path))) return;
  const files = openBoth(path);
  const isOurs = belongsTogether(files);
  closeBoth(files);
  if (isOurs) return;
  const aside = nameAside(path);
  renameSync(logOf(path), aside);
  console.warn(`[database] The log belonged to another database, and is now ${aside}`);
}

/** Answers whether somebody has copied another database over the one that is open. */
export function watchForOther(path: string): () => boolean {
  // Never closed: SQLite would lose its locks on the same file.
  const files = existsSync(logOf(path)) ? openBoth(path) : undefined;
  return () => files !== undefined && !belongsTogether(files);
}

/**
 * SQLite flushes its log after each transaction or, as we have it, only when it writes the log back. Between the two it
 * offers nothing, and a commit is as safe when somebody else has flushed the file.
 */
export function openLog(path: string, connection: DatabaseSync) {
  // Some network drives allow no log, and there SQLite flushes each transaction by itself.
  if (!existsSync(logOf(path))) return { keepShort() {}, flush() {}, close() {} };
  // SQLite would write the log back in the middle of a long answer, and begin the next one with any page.
  connection.exec('PRAGMA wal_autocheckpoint = 0');
  attempt(() => writeFirstPage(connection));
  const files = openBoth(path);
  const changes = connection.prepare('SELECT total_changes() AS count');
  let flushedCount: unknown;
  let numberedSalts: string | undefined;

  function beginAnew(): void {
    if (!belongsTogether(files)) return;
    writeBack(connection, 'RESTART');
    numberedSalts = readSalts(files.log);
  }

  let restsUntilMs = 0;

  /** A long answer is flushed only at its end. */
  function shorten(): void {
    if (performance.now() < restsUntilMs || !isLong(files.log)) return;
    beginAnew();
    if (isLong(files.log)) restsUntilMs = performance.now() + REST_MS;
  }

  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;

  return {
    /** To be called with each statement: while nobody uses the database, nothing looks at its log. */
    keepShort(): void {
      if (isClosed) return;
      timer ??= setTimeout(() => {
        timer = undefined;
        attempt(shorten);
      }, CHECK_AFTER_MS).unref();
    },
    flush(): void {
      const count = changes.get()?.count;
      if (count === flushedCount) return;
      if (readSalts(files.log) !== numberedSalts || isLong(files.log)) beginAnew();
      fdatasyncSync(files.log);
      flushedCount = count;
    },
    /** To be called right before the database is closed. */
    close(): void {
      isClosed = true;
      clearTimeout(timer);
      if (belongsTogether(files)) {
        // SQLite does this too, but not when somebody has put another file in place of ours.
        writeBack(connection, 'TRUNCATE');
      } else {
        // SQLite would write the log into the backup that was copied over our file.
        copyFileSync(logOf(path), nameAside(path));
        ftruncateSync(files.log);
      }
      closeBoth(files);
    },
  };
}

interface Files {
  database: number;
  log: number;
}

const logOf = (path: string) => `${path}-wal`;
const nameAside = (path: string) => `${path}.log-${Date.now()}.bak`;
const openBoth = (path: string): Files => ({ database: openSync(path, 'r'), log: openSync(logOf(path), 'r+') });

function closeBoth({ database, log }: Files): void {
  closeSync(log);
  closeSync(database);
}

/** A log that begins with any other page was begun by SQLite alone, as by older versions. Nothing speaks against it. */
function belongsTogether({ database, log }: Files): boolean {
  const page = read(database, 0, NUMBER_IN_PAGE + 4);
  // The log may hold what mends a first page that was not written whole.
  if (!page?.toString('latin1').startsWith('SQLite format 3')) return true;
  const frameBytes = readFrameBytes(log);
  const salts = readSalts(log);
  for (let position = LOG_HEADER_BYTES; ; position += frameBytes) {
    const frame = read(log, position, FRAME_HEADER_BYTES + NUMBER_IN_PAGE + 4);
    const isFirst = position === LOG_HEADER_BYTES;
    // What follows is left from a former log.
    if (!frame || frame.toString('hex', SALTS_IN_FRAME, SALTS_IN_FRAME + SALTS_BYTES) !== salts) return isFirst;
    if (frame.readUInt32BE() !== 1) {
      if (isFirst) return true;
    } else if (frame.readUInt32BE(FRAME_HEADER_BYTES + NUMBER_IN_PAGE) === page.readUInt32BE(NUMBER_IN_PAGE)) {
      return true;
    }
  }
}

/**
 * Writes the log into the database, which gets its next number with it. Meanwhile the database may have either number, so
 * both have to be in the log: it must not begin anew between them.
 */
function writeBack(connection: DatabaseSync, mode: 'RESTART' | 'TRUNCATE'): void {
  attempt(() => {
    writeFirstPage(connection);
    writeFirstPage(connection, randomInt(2 ** 31));
  });
  // On a full disk the log may have had no room for these, and gets some by this.
  attempt(() => {
    connection.exec(`PRAGMA wal_checkpoint(${mode})`);
    if (mode === 'RESTART') writeFirstPage(connection);
  });
}

function writeFirstPage(connection: DatabaseSync, number = numberOf(connection)): void {
  connection.exec(`PRAGMA application_id = ${number}`);
}

const numberOf = (connection: DatabaseSync) =>
  Number(connection.prepare('PRAGMA application_id').get()?.application_id);

/** On a full disk, say, and then each second. The log stays that of its database, and is written back later. */
function attempt(work: () => unknown): void {
  try {
    work();
  } catch (error) {
    console.warn('[database] The log could not be written back, which is done later:', errorMessage(error));
  }
}

/** Behind its end, the file holds what is left from a former log. */
function isLong(log: number): boolean {
  const position = LOG_HEADER_BYTES + PAGES_BEFORE_WRITING_BACK * readFrameBytes(log) + SALTS_IN_FRAME;
  const salts = read(log, position, SALTS_BYTES)?.toString('hex');
  return salts !== undefined && salts === readSalts(log);
}

const readFrameBytes = (log: number) => FRAME_HEADER_BYTES + (read(log, PAGE_SIZE_IN_LOG, 4)?.readUInt32BE() ?? 0);
const readSalts = (log: number) => read(log, SALTS_IN_LOG, SALTS_BYTES)?.toString('hex');

function read(file: number, position: number, length: number): Buffer | undefined {
  const bytes = Buffer.alloc(length);
  return readSync(file, bytes, 0, length, position) === length ? bytes : undefined;
}
