/*
 * Offers an agent four tools to list media models, get a quote, order it and follow the job. They
 * all go through callStudio, which posts to the gateway under the current turn's id. Ordering
 * reviews the quote, asks the user, and only after a yes sends "generate"; it then ends in follow,
 * as the status tool does. Follow also hands finished files to the conversation's artifacts.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { MAX_IMAGE_COUNT, MAX_REFERENCES, MEDIA_RATIOS, type MediaJob } from '../../../common/records/media.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import type { ArtifactService } from '../../data/artifacts/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import { type CallGateway, managedFailure } from './gateway.ts';

/** Codex gives up a call after 120 s. What is confirmed too late for its answer, it would order, and pay for, again. */
const LONGEST_QUESTION_MS = 80_000;

/**
 * The next texts here are read by the agent and tell it what to do: a refusal ends the matter,
 * while silence allows one more call with the same quote.
 */
const DECLINED = { status: 'declined', next: 'The user did not confirm. Nothing was generated or charged.' };
const UNANSWERED = {
  status: 'unanswered',
  next: 'Nothing was generated or charged. Call this once more with the same quote_id. When that is not answered either, end your turn, and say that you wait for the user.',
};

interface ToolParts {
  artifacts: Pick<ArtifactService, 'list' | 'deliver'>;
  sessions: Pick<SessionService, 'askUser'>;
}

/** The host's studio does the work. Nothing is charged before the user has confirmed the host's own quote. */
export function createMediaTools(
  { artifacts, sessions }: ToolParts,
  callGateway: CallGateway,
  { conversationId, turnId }: { conversationId: string; turnId: string | undefined },
): McpServer {
  const server = new McpServer({ name: 'orvel-media', version: '1' });

  function callStudio<Answer>(tool: string, input: object): Promise<Answer> {
    // Without a running turn there is no budget to charge, so the call fails before any request is
    // made.
    if (!turnId) throw managedFailure('task_run_not_authorized');
    return callGateway('POST', `/tasks/${turnId}/media`, { tool, input });
  }

  async function follow(wished?: string) {
    const { id, status, error, kind, managedBinding } = await callStudio<MediaJob>('status', { id: wished });
    const files = managedBinding?.exports?.map(({ path }) => path) ?? [];
    for (const [index, path] of files.entries()) {
      // Job "j1" with two files gets "j1-0" and "j1-1". These ids stay the same at each status
      // call, which lets the check below find files that were already delivered.
      const slot_id = `${id}-${index}`;
      const isShown = artifacts
        .list(conversationId)
        .some((a) => a.kind === 'deliverable' && a.payload.slot_id === slot_id);
      // The run id goes along so that endTurn in service.ts can tell which deliverables came from
      // its turn.
      if (!isShown)
        await artifacts.deliver(conversationId, { path, kind, slot_id, source_run_id: managedBinding?.runId });
    }
    const isBusy = status === 'queued' || status === 'running';
    const shown = files.length > 0 ? 'The user sees the files. Do not publish them again.' : undefined;
    // A busy job asks for another status call even when it has files already. A job that has ended
    // without files gets no next step.
    const next = isBusy ? 'Call orvel_media_status with this id.' : shown;
    return toToolResult({ id, status, error, files, next });
  }

  server.registerTool(
    'orvel_media_models',
    { description: "List the image and video models of the user's account.", annotations: { readOnlyHint: true } },
    async () => toToolResult(await callStudio('models', {})),
  );

  server.registerTool(
    'orvel_media_quote',
    {
      description: 'Get the price in credits of images or a video, and the quote_id for orvel_media_generate. Free.',
      inputSchema: {
        prompt: z.string(),
        kind: z.enum(['image', 'video']).default('image'),
        profileId: z.string().optional().describe('From orvel_media_models. Without it, the first model of the kind.'),
        files: z.array(z.string()).max(MAX_REFERENCES).optional().describe('Reference images in the workspace.'),
        ratio: z.enum(MEDIA_RATIOS).optional(),
        count: z.number().int().min(1).max(MAX_IMAGE_COUNT).optional().describe('Of images.'),
        resolution: z.string().optional().describe('1K, 2K or 4K for images; 480P, 720P or 1080P for a video.'),
        duration: z.number().int().optional().describe('Of a video, in seconds.'),
      },
      annotations: { readOnlyHint: true },
    },
    async (request) => toToolResult(await callStudio('quote', request)),
  );

  server.registerTool(
    'orvel_media_generate',
    {
      description: 'Ask the user to confirm a quote, and then generate what it names. A quote can be used once.',
      inputSchema: { quote_id: z.string() },
    },
    async (quoted, { signal }) => {
      // Looked up at the gateway, so the user confirms its terms and not the agent's account of
      // them. A refused quote throws here, before any question is shown.
      const quote = await callStudio<Record<string, unknown>>('review', quoted);
      // Set after the spread, so that a kind within the quote cannot replace it.
      const input = { ...quote, kind: 'orvel_media_quote' };
      const question = { title: 'Confirm media generation', input, values: { yes: 'allow', no: 'reject' } };
      // Kept apart from the call's own signal, because patience.aborted later tells silence from a
      // no. Of Codex's 120 s, these 80 s leave about 40 s for the review, the order and the first
      // status.
      const patience = AbortSignal.timeout(LONGEST_QUESTION_MS);
      if (!(await sessions.askUser(conversationId, question, AbortSignal.any([signal, patience])))) {
        return toToolResult(patience.aborted ? UNANSWERED : DECLINED);
      }
      // The order repeats the same quote_id, and the new job's id goes to follow, so the agent
      // gets its answer in the same form as from the status tool.
      return follow((await callStudio<MediaJob>('generate', quoted)).id);
    },
  );

  server.registerTool(
    'orvel_media_status',
    {
      description:
        'Wait a while for a job of orvel_media_generate, also of an earlier turn, and get its state and the paths of its files. When it is done, the user sees them. When it has failed, this fetches what is paid for: try it before you order the same again.',
      inputSchema: { id: z.string().optional().describe('Without it, the newest job of this conversation.') },
      annotations: { readOnlyHint: true },
    },
    ({ id }) => follow(id),
  );

  return server;
}
