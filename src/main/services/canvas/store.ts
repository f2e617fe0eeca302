/*
 * Keeps canvases on disk, each in a folder with a summary, a scene, and optionally the source and
 * the drawn result as raw bytes. The summary decides whether a canvas exists: `find` reads nothing
 * else. Reading a record, saving, removing and setting a result wait for each other in one queue,
 * while `find`, `create` and `readBytes` run at once.
 */
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { CanvasRecord, CanvasSummary } from '../../../common/canvas-protocol.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { readJsonFile } from '../../base/files/json-file.ts';
import { logFailure } from '../../base/log/failures.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

/**
 * Fits both the hex ids and the random UUIDs, but no dot or slash, so an id cannot lead out of the
 * folder.
 */
export const CANVAS_ID = /^[\w-]+$/;
export const MAX_NAME_LENGTH = 200;

const summarySchema = z.object({
  id: z.string(),
  name: z.string(),
  updatedAt: z.number(),
  sourceMime: z.string().optional(),
  isOwn: z.boolean().optional(),
});

export type CanvasStore = ReturnType<typeof createCanvasStore>;

/** A folder for each canvas. It exists once its summary does. */
export function createCanvasStore(folder: string) {
  const inTurn = createSerialQueue();
  // Without a name, this is the canvas's own folder, which `remove` deletes whole.
  const pathOf = (id: string, name = '') => join(folder, id, name);
  const writeSummary = (summary: CanvasSummary) =>
    WriteFile(pathOf(summary.id, 'canvas.json'), JSON.stringify(summary));

  async function find(id: string): Promise<CanvasSummary | undefined> {
    return summarySchema.optional().parse(await readJsonFile(pathOf(id, 'canvas.json')));
  }

  return {
    find,

    /** The canvases that belong to no conversation, the last changed first. */
    async listOwn(): Promise<CanvasSummary[]> {
      // Lets `readdir` work before the first canvas is made.
      await mkdir(folder, { recursive: true });
      const ids = (await readdir(folder)).filter((name) => CANVAS_ID.test(name));
      // A canvas that cannot be read must not hide the others.
      const findReadable = (id: string) => find(id).catch(logFailure(`[Canvas] Left out ${id}:`));
      // Drops the undefined entries, which stand for unreadable canvases too.
      const summaries = (await Promise.all(ids.map(findReadable))).flatMap((summary) => summary ?? []);
      return summaries
        .filter(({ sourceMime, isOwn }) => isOwn || !sourceMime)
        .sort((a, b) => b.updatedAt - a.updatedAt);
    },

    async create(fields: Omit<CanvasSummary, 'updatedAt'>, source?: Uint8Array): Promise<CanvasSummary> {
      const summary = { ...fields, updatedAt: Date.now() };
      // The source is written before the summary. If it fails, `find` still sees no canvas, and
      // the next opening tries again.
      if (source) await WriteFile(pathOf(summary.id, 'source'), source);
      await writeSummary(summary);
      return summary;
    },

    // Takes its turn so that it does not read a scene in the middle of a save.
    read: (summary: CanvasSummary) =>
      inTurn(
        async (): Promise<CanvasRecord> => ({
          ...summary,
          scene: await readJsonFile(pathOf(summary.id, 'scene.json')),
        }),
      ),

    save: ({ scene, ...summary }: CanvasRecord) =>
      inTurn(async () => {
        // If writing the scene fails, the summary keeps its old name and date.
        await WriteFile(pathOf(summary.id, 'scene.json'), JSON.stringify(scene));
        await writeSummary({ ...summary, updatedAt: Date.now() });
      }),

    remove: (id: string) => inTurn(() => rm(pathOf(id), { recursive: true, force: true })),

    readBytes: (id: string, name: 'source' | 'result') =>
      readFile(pathOf(id, name)).catch((error: unknown) => {
        // Only a missing file counts as undefined; other errors reach the caller.
        if (!hasErrorCode(error, 'ENOENT')) throw error;
        return undefined;
      }),

    // Without bytes the result is deleted, and it is no error if there was none.
    setResult: (id: string, bytes?: Uint8Array) =>
      inTurn(() => (bytes ? WriteFile(pathOf(id, 'result'), bytes) : rm(pathOf(id, 'result'), { force: true }))),

    // An empty task, whose turn comes after the work queued before it.
    whenWritten: () => inTurn(async () => {}),
  };
}
