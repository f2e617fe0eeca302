import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { link, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';
import { setAside, WriteFile } from '../../base/storage/json-store.ts';

const CIPHER = 'aes-256-gcm';
const KEY = /^[\da-f]{64}$/;

/** A JSON file that is encrypted with the folder's own key. Both are for the user alone to read. */
export function openSealedFile(folder: string, name: string) {
  const path = join(folder, name);
  return {
    /** Nothing when it has never been written, and when nobody can open it any more: what it held is entered anew. */
    async read(): Promise<unknown> {
      const text = await readFile(path, 'utf8').catch(ignoreMissing);
      if (text === undefined) return undefined;
      const key = await loadKey(folder);
      try {
        const sealed = JSON.parse(text);
        const part = (field: string) => Buffer.from(sealed[field], 'base64');
        const decipher = createDecipheriv(CIPHER, key, part('iv'), { authTagLength: 16 });
        decipher.setAuthTag(part('tag'));
        return JSON.parse(Buffer.concat([decipher.update(part('data')), decipher.final()]).toString());
      } catch (error) {
        console.error(`[Storage] ${path} cannot be decrypted with the key beside it:`, error);
        return setAside(path);
      }
    },

    async write(value: unknown): Promise<void> {
      const iv = randomBytes(12);
      const cipher = createCipheriv(CIPHER, await loadKey(folder), iv);
      const data = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final()]).toString('base64');
      const tag = cipher.getAuthTag().toString('base64');
      await WriteFile(path, JSON.stringify({ iv: iv.toString('base64'), tag, data }));
    },
  };
}

async function loadKey(folder: string): Promise<Buffer> {
  const path = join(folder, 'secret.key');
  const text = await readFile(path, 'utf8').catch(ignoreMissing);
  if (text !== undefined && KEY.test(text)) return Buffer.from(text, 'hex');
  // With a damaged key, nothing could ever be saved again.
  if (text !== undefined) await setAside(path);
  await createKey(path);
  return loadKey(folder);
}

function ignoreMissing(error: unknown): undefined {
  if (!hasErrorCode(error, 'ENOENT')) throw error;
}

/** A link never replaces, so of two first users one key wins, and nobody reads half of it. */
async function createKey(path: string): Promise<void> {
  const draft = `${path}.${randomUUID()}`;
  await WriteFile(draft, randomBytes(32).toString('hex'));
  try {
    await link(draft, path);
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  } finally {
    await rm(draft);
  }
}
