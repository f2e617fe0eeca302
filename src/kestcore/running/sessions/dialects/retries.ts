import { randomUUID } from 'node:crypto';
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { Retry } from '../../../base/acp/kestrix-contract.ts';

/** Has Claude tell that it asks its provider again. Nobody else reads it. */
export const RETRY_REPORTS = { emitRawSDKMessages: [{ type: 'system', subtype: 'api_retry' }] };

const MAX_REASON_LENGTH = 300;

const codexSchema = z.object({
  codex: z.object({
    error: z.object({
      /** Such as "Reconnecting... 2/5". */
      message: z.string(),
      additionalDetails: z.string().nullish(),
      willRetry: z.literal(true),
    }),
  }),
});

const claudeSchema = z.object({
  claude: z.object({
    subtype: z.literal('api_retry'),
    attempt: z.number(),
    /** Such as "overloaded". */
    error: z.string(),
    error_status: z.number().nullable(),
  }),
});

/** Gives the function that turns Codex's or Claude's word of another attempt at its provider into the notice of kestrix. */
export function createRetryReader(redact: (text: string) => string) {
  let episode: { id: string; startMs: number; attempts: number } | undefined;

  return (meta: unknown): SessionUpdate | undefined => {
    const attempt = readAttempt(meta);
    if (!attempt) return undefined;
    const { count, reason } = attempt;
    // Nothing says that a request got through; the count of the next one just begins anew.
    if (!episode || count <= episode.attempts)
      episode = { id: randomUUID(), startMs: performance.now(), attempts: count };
    episode.attempts = count;
    const kestrix: Retry = { episodeId: episode.id, attempts: count, elapsedMs: performance.now() - episode.startMs };
    const title = redact(reason).slice(0, MAX_REASON_LENGTH);
    return { sessionUpdate: 'notice', severity: 'warning', title, _meta: { kestrix } };
  };
}

function readAttempt(meta: unknown): { count: number; reason: string } | undefined {
  const error = codexSchema.safeParse(meta).data?.codex.error;
  if (error) {
    const count = Number(/\d+(?=\/\d+$)/.exec(error.message)?.[0] ?? 1);
    return { count, reason: error.additionalDetails || error.message };
  }
  const retry = claudeSchema.safeParse(meta).data?.claude;
  return (
    retry && {
      count: retry.attempt,
      reason: [retry.error_status, retry.error.replaceAll('_', ' ')].filter(Boolean).join(' '),
    }
  );
}
