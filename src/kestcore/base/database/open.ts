import { closeSync, existsSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { isDamage, sqliteCodeOf } from '../../../common/sqlite-errors.ts';
import { StartupError } from '../process/startup-error.ts';
import { type Database, wrapConnection } from './database.ts';
import { openLog, setForeignLogAside } from './log.ts';
import { SCHEMA_STEPS } from './schema.ts';

export const DATABASE_FILE = 'kestcore.db';
const LOCK_FILE = 'kestcore.lock';
const SUSPECT_FILE = 'kestcore.db.suspect';

const SQLITE_BUSY = 5;
const SQLITE_CONSTRAINT = 19;

/** Takes the data folder for this process alone and brings its database to the present schema. */
export function openDatabase(dataDir: string, shouldRecover: boolean, steps = SCHEMA_STEPS): Database {
  const lock = holdFolder(dataDir);
  try {
    if (shouldRecover) setDatabaseAside(dataDir);
    const connection = connect(dataDir, steps);
    const database = wrapConnection(connection);
    const log = openLog(join(dataDir, DATABASE_FILE), connection);
    return {
      ...database,
      sql(text) {
        log.keepShort();
        return database.sql(text);
      },
      flush: log.flush,
      close() {
        log.close();
        database.close();
        lock.close();
      },
    };
  } catch (error) {
    lock.close();
    throw error;
  }
}

/** For a database that is not ours to change. */
export function openForReading(path: string) {
  return wrapConnection(new DatabaseSync(path, { readOnly: true }));
}

export function isConstraintFailure(error: unknown): boolean {
  return sqliteCodeOf(error) === SQLITE_CONSTRAINT;
}

/**
 * Checking every page takes too long to do at each start. So damage that is met later, also by what starts next,
 * leaves a mark, and the next start checks and offers the rebuild.
 */
export function noteDamage(dataDir: string, error: unknown): void {
  if (isDamage(error)) writeFileSync(join(dataDir, SUSPECT_FILE), '');
}

// SQLite's file lock is portable and dies with the process, so a killed backend leaves nothing stale.
function holdFolder(dataDir: string): DatabaseSync {
  let lock: DatabaseSync | undefined;
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    lock = new DatabaseSync(join(dataDir, LOCK_FILE));
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock?.close();
    if (sqliteCodeOf(error) !== SQLITE_BUSY)
      throw new StartupError('BOOTSTRAP_DATA_INIT_FAILED', 'data_dir.lock', error);
    throw new StartupError('BOOTSTRAP_PEER_ALREADY_RUNNING', 'data_dir.lock', `Another backend owns ${dataDir}`);
  }
}

function setDatabaseAside(dataDir: string): void {
  const path = join(dataDir, DATABASE_FILE);
  const backupPath = `${path}.corrupt-${Date.now()}.bak`;
  for (const suffix of ['-wal', '-shm', '']) {
    if (existsSync(path + suffix)) renameSync(path + suffix, backupPath + suffix);
  }
}

function connect(dataDir: string, steps: readonly string[]): DatabaseSync {
  const path = join(dataDir, DATABASE_FILE);
  let connection: DatabaseSync | undefined;
  try {
    // SQLite would create the file readable by everyone; its log files take over these rights.
    closeSync(openSync(path, 'a', 0o600));
    setForeignLogAside(path);
    connection = new DatabaseSync(path);
    connection.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON');
    // What is deleted could else be read in the file until its place is needed. It makes deleting a tenth slower.
    connection.exec('PRAGMA secure_delete = ON');
    // 8 MB hold a list of thousands of conversations, which windows read again after every turn.
    connection.exec('PRAGMA cache_size = -8192');
    checkIfSuspect(connection, join(dataDir, SUSPECT_FILE));
    migrate(connection, steps);
    return connection;
  } catch (error) {
    connection?.close();
    if (error instanceof StartupError) throw error;
    throw dataError(isDamage(error) ? 'database.recoverable_corruption' : 'database.open', error);
  }
}

function checkIfSuspect(connection: DatabaseSync, markPath: string): void {
  if (!existsSync(markPath)) return;
  const finding = connection.prepare('PRAGMA quick_check(1)').get()?.quick_check;
  if (finding !== 'ok') throw dataError('database.recoverable_corruption', finding);
  rmSync(markPath);
}

function migrate(connection: DatabaseSync, steps: readonly string[]): void {
  const version = Number(connection.prepare('SELECT user_version FROM pragma_user_version').get()?.user_version);
  if (version > steps.length) {
    throw dataError('database.newer_than_app', `The schema is at version ${version}, this build knows ${steps.length}`);
  }
  for (const [index, step] of steps.entries()) {
    if (index < version) continue;
    try {
      connection.exec(`BEGIN; ${step}; PRAGMA user_version = ${index + 1}; COMMIT`);
    } catch (error) {
      // The caller closes the connection, which rolls the unfinished step back.
      throw isDamage(error) ? error : dataError('database.migration', error);
    }
  }
}

function dataError(stage: string, cause: unknown): StartupError {
  return new StartupError('BOOTSTRAP_DATA_INIT_FAILED', stage, cause);
}
