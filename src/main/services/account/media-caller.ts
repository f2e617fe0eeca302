/*
 * Lets an agent order pictures and videos in steps: get a quote, have it reviewed, generate from
 * it, then follow the job until its files lie in the workspace. `quote` fixes request and price
 * under a random id, and `generate` goes by that id alone, so what is ordered is what was priced.
 * Quotes hang on the task, while jobs are looked up by conversation, which lets a later turn fetch
 * what an earlier one ordered.
 */
import { hash, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { z } from 'zod';
import { isJobBusy, type MediaJob, type MediaRequest } from '../../../common/records/media.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { requestSchema } from '../media-studio/input.ts';
import type { MediaStudio } from '../media-studio/studio.ts';
import type { Task } from '../model-gateway/tasks.ts';
import { confine } from './confinement.ts';

const MOST_RECALLED = 5;

const wishSchema = requestSchema
  .omit({ id: true })
  .partial({ profileId: true })
  .extend({ kind: z.enum(['image', 'video']) });
const priceSchema = z.object({
  credits: z.number(),
  count: z.number(),
  duration: z.number().optional(),
  affordable: z.boolean(),
});
const quotedSchema = z.object({ quote_id: z.string() });
const jobSchema = z.object({ id: z.string().optional() });

interface Quote {
  request: MediaRequest;
  credits: number;
  /** For the card that the user confirms. */
  details: Record<string, unknown>;
}

/** Serves the media tools of the backend. A quote is good for one generation, within the task that asked for it. */
export function createManagedMediaToolCaller(getStudio: () => Promise<MediaStudio>) {
  // Keyed by the task object itself, so an id from another turn finds nothing, and the quotes can
  // be collected together with their task.
  const quotes = new WeakMap<Task, Map<string, Quote>>();

  async function quote(studio: MediaStudio, task: Task, input: unknown) {
    const { kind, profileId, files, ...wish } = wishSchema.parse(input);
    // A given `profileId` decides alone; without one, the first profile of the wanted kind is
    // taken.
    const profile = (await studio.listProfiles()).find((each) =>
      profileId ? each.id === profileId : each.kind === kind,
    );
    if (!profile) throw new Error(`The account has no such ${kind} model`);
    // `resolve` leaves absolute paths as they are and lets ".." climb out of the workspace, so
    // `confine` has to judge where each file really lies.
    const references = await confine(
      files.map((path) => resolve(task.workspace, path)),
      [task.workspace],
    );
    const request = { ...wish, files: references, profileId: profile.id, conversationId: task.conversationId };
    // Parsing drops fields that `priceSchema` does not name, so only those it does reach the agent
    // and the card.
    const { affordable, ...price } = priceSchema.parse(await studio.quote(request));
    if (!affordable) throw new Error(`orvel_credits_insufficient: this costs ${price.credits} credits`);

    const quote_id = randomUUID();
    const { prompt, ratio, resolution: size } = request;
    const details = {
      ...price,
      model: profile.model,
      model_name: profile.name,
      prompt,
      ratio,
      size,
      reference_versions: files,
    };
    quotes.set(task, (quotes.get(task) ?? new Map()).set(quote_id, { request, credits: price.credits, details }));
    return { quote_id, ...price, ...recallOrders(studio.jobs(task.conversationId)) };
  }

  function requireQuote(task: Task, input: unknown): Quote & { id: string } {
    const id = quotedSchema.parse(input).quote_id;
    const found = quotes.get(task)?.get(id);
    if (!found) throw new Error('This quote is used up, or of another turn. Ask for a new one.');
    return { ...found, id };
  }

  async function generate(studio: MediaStudio, task: Task, input: unknown): Promise<MediaJob> {
    const { id, request, credits } = requireQuote(task, input);
    // Deleted before the wait, so a second call with the same id finds no quote even while the
    // first is running. A generation that fails has used up its quote as well.
    quotes.get(task)?.delete(id);
    const job = await studio.generate(request, { runId: task.id, credits });
    task.mediaJobs.set(job.id, job.status);
    return job;
  }

  async function status(studio: MediaStudio, task: Task, input: unknown): Promise<MediaJob> {
    // The id of a job that outlasted its turn may never have reached the agent.
    const own = studio.jobs(task.conversationId);
    // Without an id, the first job in the studio's list for this conversation is meant. The check
    // below also keeps an agent from jobs of other conversations.
    const { id = own[0]?.id } = jobSchema.parse(input);
    if (!id || !own.some((job) => job.id === id)) throw new Error('Unknown media task');
    await studio.follow(id);
    const job = studio.findJob(id);
    task.mediaJobs.set(id, job.status);
    // Files are copied out only once the job has ended. Asking again later repeats this, which is
    // harmless to copies that are already there.
    if (!isJobBusy(job)) await studio.noteExports(id, await exportResults(job, task.workspace));
    // Read anew, because `noteExports` may have run since `job` was fetched.
    return studio.findJob(id);
  }

  return async (task: Task, tool: string, input: unknown): Promise<unknown> => {
    const studio = await getStudio();
    switch (tool) {
      case 'models':
        return (await studio.listProfiles()).map(({ id, name, kind }) => ({ profileId: id, name, kind }));
      case 'quote':
        return quote(studio, task, input);
      case 'review':
        return requireQuote(task, input).details;
      case 'generate':
        return generate(studio, task, input);
      case 'status':
        return status(studio, task, input);
      default:
        throw new Error(`There is no media tool "${tool}"`);
    }
  };
}

/** An agent that was stopped, or gave up waiting, does not know what it has ordered, and would order it again. */
function recallOrders(jobs: MediaJob[]) {
  const ordered = jobs.slice(0, MOST_RECALLED).map(({ id, prompt, status }) => ({ id, prompt, status }));
  if (ordered.length === 0) return undefined;
  return { ordered, next: 'What is among "ordered" need not be paid for again: orvel_media_status fetches it.' };
}

/** A copy that is there stays as it is: the agent may have worked on it, or put a link in its place. */
function exportResults({ id, results }: MediaJob, workspace: string) {
  return Promise.all(
    results.map(async (result, index) => {
      // The index keeps several results apart: job "a1" with two PNG files gives "a1-0.png" and
      // "a1-1.png".
      const path = join(workspace, `${id}-${index}${extname(result.path)}`);
      const bytes = await readFile(result.path);
      // The flag "wx" makes the write fail if the path exists, even as a link, and only that
      // failure is passed over.
      await writeFile(path, bytes, { flag: 'wx' }).catch((error: unknown) => {
        if (!hasErrorCode(error, 'EEXIST')) throw error;
      });
      // Taken from the studio's bytes, so it will not match a copy that the agent has changed.
      return { path, checksum: hash('sha256', bytes) };
    }),
  );
}
