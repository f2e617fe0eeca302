/*
 * Generates, hashes and checks passwords. A hash is one string that carries its costs and salt, so
 * `isPasswordOf` can derive the same key again from that string and the offered password.
 */
import { randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto';
import { MIN_PASSWORD_LENGTH, type PasswordFault } from '../../../common/login-rules.ts';

const MAX_PASSWORD_LENGTH = 128;
/** 32 MB and three passes. Each hash names its own costs, so these can rise. */
const COSTS = { N: 2 ** 15, r: 8, p: 3 };
/**
 * Scrypt needs 128 × 32768 × 8 = 33,554,432 bytes for these costs, which already fills Node's
 * default limit of 32 MiB. Higher costs must stay below this limit too.
 */
const MAX_MEMORY_BYTES = 256 * 1024 * 1024;
const KEY_BYTES = 32;
/** Read from one screen and typed on another, so without the signs that look alike. */
const ALPHABET = 'abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const GENERATED_LENGTH = 16;

export function generatePassword(): string {
  // 16 draws from 56 signs give about 93 bits; `randomInt` favours none of them.
  return Array.from({ length: GENERATED_LENGTH }, () => ALPHABET[randomInt(ALPHABET.length)]).join('');
}

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('base64');
  const key = await deriveKey(password, salt, COSTS);
  // Base64 has no `$`, so splitting at it gives back exactly these six fields.
  return ['scrypt', COSTS.N, COSTS.r, COSTS.p, salt, key.toString('base64')].join('$');
}

export async function isPasswordOf(stored: string, password: string): Promise<boolean> {
  const [, N, r, p, salt = '', key = ''] = stored.split('$');
  const offered = await deriveKey(password, salt, { N: Number(N), r: Number(r), p: Number(p) });
  // Throws when the lengths differ, so changing `KEY_BYTES` would make checks against older hashes
  // reject.
  return timingSafeEqual(offered, Buffer.from(key, 'base64'));
}

export async function findPasswordFaults(password: string): Promise<PasswordFault[]> {
  const { dictionary } = await import('@zxcvbn-ts/language-common');
  const faults: PasswordFault[] = [];
  if (password.length < MIN_PASSWORD_LENGTH) faults.push('PASSWORD_TOO_SHORT');
  if (password.length > MAX_PASSWORD_LENGTH) faults.push('PASSWORD_TOO_LONG');
  // The list is matched in lower case, so 'Password123' is found as 'password123'.
  if (dictionary['passwords-common'].includes(password.toLowerCase())) faults.push('PASSWORD_TOO_COMMON');
  return faults;
}

function deriveKey(password: string, salt: string, costs: typeof COSTS): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    // Keyboards differ in how they compose an accented letter.
    scrypt(password.normalize('NFKC'), salt, KEY_BYTES, { ...costs, maxmem: MAX_MEMORY_BYTES }, (error, key) =>
      error ? reject(error) : resolve(key),
    );
  });
}
