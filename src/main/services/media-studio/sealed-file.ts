import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { link, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';
import { readJsonFile } from '../../base/files/json-file.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

const CIPHER = 'aes-256-gcm';

/** A JSON file that is encrypted with the folder's own key. Both are for the user alone to read. */
export function openSealedFile(folder: string, name: string) {
  const path = join(folder, name);
  return {
    /** Nothing when it has never been written. */
    async read(): Promise<unknown> {
      const sealed = await readJsonFile(path);
      if (sealed === undefined) return undefined;
      try {
        const part = (field: string) => Buffer.from(Reflect.get(Object(sealed), field), 'base64');
        const decipher = createDecipheriv(CIPHER, await loadKey(folder), part('iv'), { authTagLength: 16 });
        decipher.setAuthTag(part('tag'));
        return JSON.parse(Buffer.concat([decipher.update(part('data')), decipher.final()]).toString());
      } catch (error) {
        throw new Error(`${path} cannot be decrypted with the key beside it`, { cause: error });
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
  const text = await readFile(path, 'utf8').catch(async (error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    await createKey(path);
    return readFile(path, 'utf8');
  });
  return Buffer.from(text, 'hex');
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
