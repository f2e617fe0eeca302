import { createStore, delMany, getMany, keys, set } from 'idb-keyval';

const saved = createStore('orvel-dictations', 'pieces');
/** Where the browser refuses to store them, the pieces live as long as the page. */
const held = new Map<string, Blob[]>();

/** Written while the person speaks, so that neither a reload nor a crash takes more than the last seconds. */
export function saveSound(id: string, piece: Blob): void {
  const pieces = held.get(id) ?? [];
  held.set(id, pieces);
  set([id, pieces.push(piece)], piece, saved).catch((error: unknown) =>
    console.warn('[speech] A recording outlives no reload:', error),
  );
}

export async function readSound(id: string): Promise<Blob> {
  const pieces = held.get(id) ?? (await getMany<Blob>(await listKeys([id]), saved)).flatMap((piece) => piece ?? []);
  return new Blob(pieces, { type: pieces[0]?.type });
}

export async function deleteSound(ids: readonly string[]): Promise<void> {
  for (const id of ids) held.delete(id);
  await delMany(await listKeys(ids), saved);
}

/** In the order in which the pieces were spoken. */
async function listKeys(ids: readonly string[]): Promise<IDBValidKey[]> {
  return (await keys(saved)).filter((key) => Array.isArray(key) && ids.includes(String(key[0])));
}
