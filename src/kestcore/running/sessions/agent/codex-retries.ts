import { randomUUID } from 'node:crypto';
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { Retry } from '../../../base/acp/kestrix-contract.ts';

const MAX_REASON_LENGTH = 300;

const retrySchema = z.object({
  codex: z.object({
    error: z.object({
      /** Such as "Reconnecting... 2/5". */
      message: z.string(),
      additionalDetails: z.string().nullish(),
      willRetry: z.literal(true),
    }),
  }),
});

/** Gives the function that turns Codex's word of another attempt at its provider into the notice that kestrix sends. */
export function createRetryReader(redact: (text: string) => string) {
  let episode: { id: string; startMs: number; attempts: number } | undefined;

  return (meta: unknown): SessionUpdate | undefined => {
    const error = retrySchema.safeParse(meta).data?.codex.error;
    if (!error) return undefined;
    const attempts = Number(/\d+(?=\/\d+$)/.exec(error.message)?.[0] ?? 1);
    // Nothing says that a request got through; the count of the next one just begins anew.
    if (!episode || attempts <= episode.attempts) episode = { id: randomUUID(), startMs: Date.now(), attempts };
    episode.attempts = attempts;
    const kestrix: Retry = { episodeId: episode.id, attempts, elapsedMs: Date.now() - episode.startMs };
    const title = redact(error.additionalDetails || error.message).slice(0, MAX_REASON_LENGTH);
    return { sessionUpdate: 'notice', severity: 'warning', title, _meta: { kestrix } };
  };
}
