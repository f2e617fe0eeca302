/*
 * Answers one MCP request over HTTP with three tools: list the usable models, start a generation,
 * and wait for its task. Each request gets its own server and transport, so nothing is remembered
 * between calls and the task id is what links them. The studio is fetched inside the tool
 * handlers, so a request that runs no tool does not load it. Results of the two task tools go
 * through one function, which also tells the agent what to do next.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { z } from 'zod';
import {
  isJobBusy,
  MAX_IMAGE_COUNT,
  MAX_REFERENCES,
  MEDIA_RATIOS,
  type MediaJob,
} from '../../../common/records/media.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import type { MediaStudio } from './studio.ts';

export async function answerToolRequest(
  getStudio: () => Promise<MediaStudio>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const server = createMediaTools(getStudio);
  // Without a session id generator the transport is stateless, and it replies with plain JSON
  // instead of an event stream.
  const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
  // Registered before the request is handled, so the server is closed even if the client hangs up
  // midway.
  response.once('close', () => void server.close());
  await server.connect(transport);
  await transport.handleRequest(request, response);
}

function createMediaTools(getStudio: () => Promise<MediaStudio>): McpServer {
  const server = new McpServer({ name: 'orvel-rure-media-studio', version: '1' });
  // Profiles are read anew on each call, so a change in the settings counts from the next call on.
  const listUsable = async () =>
    (await (await getStudio()).listProfiles()).filter(({ enabled, hasKey }) => enabled && hasKey);

  server.registerTool(
    'list_media_models',
    {
      description: 'List the image and video models that the user has configured.',
      annotations: { readOnlyHint: true },
    },
    async () =>
      toToolResult(
        (await listUsable()).map(({ id, name, kind, model, supportsReferenceImage, durationRange }) => ({
          profileId: id,
          name,
          kind,
          model,
          supportsReferenceImage,
          durationRange: kind === 'video' ? durationRange : undefined,
        })),
      ),
  );

  server.registerTool(
    'generate_media',
    {
      description:
        'Start generating images or a video, and get the id of the task. Each call costs the user money: follow it ' +
        'with get_media_task, and never call it again for the same wish while that task runs.',
      inputSchema: {
        prompt: z.string(),
        kind: z.enum(['image', 'video']).default('image'),
        profileId: z.string().optional().describe('From list_media_models. Without it, the first model of the kind.'),
        files: z.array(z.string()).max(MAX_REFERENCES).optional().describe('Absolute paths of reference images.'),
        ratio: z.enum(MEDIA_RATIOS).optional(),
        count: z.number().int().min(1).max(MAX_IMAGE_COUNT).optional().describe('Of images.'),
        resolution: z.string().optional().describe('1K, 2K or 4K for images; 480P, 720P or 1080P for a video.'),
        duration: z.number().int().optional().describe('Of a video, in seconds.'),
      },
    },
    async ({ kind, profileId: wishedId, ...request }) => {
      // The kind only serves to pick a default. A given profile id is passed on as it is, and the
      // kind is not handed to the studio.
      const profileId = wishedId ?? (await listUsable()).find((profile) => profile.kind === kind)?.id;
      // The SDK turns an error thrown in a handler into a tool result marked as an error, so the
      // agent gets to read this text.
      if (!profileId) throw new Error(`No ${kind} model is configured. The user can add one in the model settings.`);
      return toToolResult(describeTask(await (await getStudio()).generate({ ...request, profileId })));
    },
  );

  server.registerTool(
    'get_media_task',
    {
      description:
        'Wait a while for a task of generate_media, and get its state and the paths of its files. When it has failed, ' +
        'this fetches what is paid for: try it before you generate the same again.',
      inputSchema: { id: z.string() },
      annotations: { readOnlyHint: true },
    },
    async ({ id }) => {
      const studio = await getStudio();
      // The job is looked up after the wait, so the answer shows its state at that moment. It may
      // still be busy, and then the agent is told to call again.
      await studio.follow(id);
      return toToolResult(describeTask(studio.findJob(id)));
    },
  );

  return server;
}

/**
 * A busy task yields the files so far and a hint to ask again. A finished one yields its error, if
 * any, and Markdown for its files.
 */
function describeTask(job: MediaJob) {
  const { id, status, error, kind } = job;
  const files = job.results.map(({ path }) => path);
  if (isJobBusy(job)) return { id, status, files, next: 'Call get_media_task with this id.' };
  // An image at /a/my cat.png becomes ![image](</a/my cat.png>), a video the same without the
  // exclamation mark. The angle brackets let a path contain spaces.
  const markdown = files.map((path) => `${kind === 'image' ? '!' : ''}[${kind}](<${path}>)`).join('\n');
  const next = markdown && `The user sees nothing yet. Put this Markdown into your reply:\n${markdown}`;
  // With no files the Markdown is an empty string, and so is `next`; it becomes undefined, so no
  // instruction is given.
  return { id, status, error, files, next: next || undefined };
}
