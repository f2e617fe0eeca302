import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SECRET_MASK } from '../../../common/secret-mask.ts';
import { ApiError } from '../errors.ts';

export const KEY_FILE = 'secret.key';
const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
// Showing the end of a short secret would give too much of it away.
const MIN_LENGTH_FOR_HINT = 16;
const SHORTEST_SECRET_LENGTH = 6;

/** Keeps keys and tokens unreadable in the database, its backups and its copies. */
export interface Secrets {
  seal(text: string): string;
  /** Throws when the text was not sealed with this data folder's key. */
  open(sealed: string): string;
}

/** Variables by name. The mask is kept beside the value so that a listing decrypts nothing. */
export type SealedValues = Record<string, { mask: string; sealed: string }>;

export function createSecrets(dataDir: string): Secrets {
  let key: Buffer | undefined;
  function getKey(): Buffer {
    key ??= loadKey(join(dataDir, KEY_FILE));
    return key;
  }

  return {
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, getKey(), nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64');
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, 'base64');
      const decipher = createDecipheriv(CIPHER, getKey(), bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
      } catch (cause) {
        throw new ApiError('BAD_REQUEST', 'A saved key or variable can no longer be read. Enter it again.', { cause });
      }
    },
  };
}

/** What a window gets in place of a secret. The last characters let the user tell keys apart. */
export function maskSecret(secret: string): string {
  if (secret === '') return '';
  return secret.length < MIN_LENGTH_FOR_HINT ? SECRET_MASK : SECRET_MASK + secret.slice(-4);
}

/** For a text from a program or provider that was given these values. Short ones are switches such as "true", and match plain words. */
export function withoutSecrets(text: string, values: readonly string[]): string {
  return values
    .filter((value) => value.length >= SHORTEST_SECRET_LENGTH)
    .reduce((rest, value) => rest.replaceAll(value, '[REDACTED]'), text);
}

/** Whether a window sent a mask back, which means "keep what is stored". */
export function isMasked(value: string): boolean {
  return value.startsWith(SECRET_MASK);
}

/** A mask keeps what `former` holds under that name. */
export function sealVariables(
  secrets: Secrets,
  values: Record<string, string>,
  former: SealedValues = {},
): SealedValues {
  return mapValues(values, (value, name) => {
    if (!isMasked(value)) return { mask: maskSecret(value), sealed: secrets.seal(value) };
    const kept = former[name];
    if (!kept) throw new ApiError('BAD_REQUEST', `No value is saved for ${name}. Enter it again.`);
    return kept;
  });
}

export function openVariables(secrets: Secrets, values: SealedValues = {}): Record<string, string> {
  return mapValues(values, ({ sealed }) => secrets.open(sealed));
}

export function maskVariables(values: SealedValues = {}): Record<string, string> {
  return mapValues(values, ({ mask }) => mask);
}

function mapValues<From, To>(values: Record<string, From>, map: (value: From, name: string) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, map(value, name)]));
}

function loadKey(path: string): Buffer {
  // With a damaged file no key could ever be saved again. What it has sealed is asked for anew.
  if (existsSync(path) && statSync(path).size !== KEY_BYTES) renameSync(path, `${path}.damaged-${Date.now()}`);
  if (!existsSync(path)) {
    // A key file cut short by a crash would make every later secret unreadable.
    writeFileSync(`${path}.new`, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
    renameSync(`${path}.new`, path);
  }
  return readFileSync(path);
}
