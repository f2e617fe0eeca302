/*
 * Builds the MCP server through which the agent of one conversation acts. The tools close over
 * that conversation's id, so the agent names what to publish, show or say, but not on whose
 * behalf. The handlers pass the work to the artifact service, showFile or the post, and wrap a
 * short answer with toToolResult.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { toToolResult } from '../../../common/tool-result.ts';
import type { ArtifactService } from '../../data/artifacts/service.ts';
import type { SessionService } from '../../running/sessions/service.ts';
import type { Post } from './post.ts';
import { type ShowFileParts, showFile } from './show-file.ts';

/**
 * Counted after trimming, so a message of nothing but spaces fails the minimum of 1.
 */
const MAX_MESSAGE_LENGTH = 50_000;

/**
 * Each field may be absent, and how they depend on each other is told to the agent only in the
 * descriptions; deliver gets whatever combination was sent.
 */
const outputSchema = {
  path: z
    .string()
    .optional()
    .describe('A file in the workspace. Leave it out to announce a result that is not ready yet'),
  title: z.string().trim().min(1).max(200).optional().describe("For the card, in the user's language"),
  slot_id: z.string().min(1).optional().describe('Of an earlier call, to add a version to that result'),
  kind: z.enum(['document', 'image', 'video', 'audio']).optional(),
  state: z.enum(['waiting', 'running', 'failed']).optional().describe('Only without a path'),
};

export interface ToolParts extends ShowFileParts {
  artifacts: Pick<ArtifactService, 'deliver'>;
  sessions: Pick<SessionService, 'describe'>;
}

export function createConversationTools(parts: ToolParts, post: Post, conversationId: string) {
  const { artifacts, sessions } = parts;
  const server = new McpServer({ name: 'orvel', version: '1' });

  server.registerTool(
    'orvel_publish_output',
    {
      description:
        'Hand the user a finished file that they asked for, such as a report, a table, slides or a picture. It appears as a card with a preview, a download and its versions. Publishing the same path or slot_id again adds a version. Do not use it for source code that you edit in a project, or for working files.',
      inputSchema: outputSchema,
    },
    async (output) => {
      // Looked up at each call, so that the result belongs to the turn running then. A null turn
      // id becomes undefined.
      const source_run_id = sessions.describe(conversationId).runtime?.turn_id ?? undefined;
      const { slot_id, state, versions } = (await artifacts.deliver(conversationId, { ...output, source_run_id }))
        .payload;
      return toToolResult({ slot_id, state, version_count: versions.length });
    },
  );

  server.registerTool(
    'orvel_open_preview',
    {
      description:
        'Open a file of the workspace beside the chat, where it follows your changes. Only when the user asks you to open or show it.',
      inputSchema: { path: z.string().min(1) },
    },
    async ({ path }) => {
      // Throws for an empty or too large file and when no window is open, so the answer below
      // means that at least one window was told.
      await showFile(parts, conversationId, path);
      // The user may be looking at something else.
      return toToolResult({ status: 'opened', where: 'beside this conversation, for when the user looks at it' });
    },
  );

  // The sender comes from the closure and the receiver from the agent's input. The two ids differ
  // only in spelling, so keep their order in the call.
  server.registerTool(
    'orvel_send_message',
    {
      description:
        'Send a message to the agent of another conversation: one that the user has mentioned here, when they ask you to tell or ask it something, or one that has written to you and needs an answer. It does not wait; an answer comes later as a new message. Never send mere thanks or acknowledgements.',
      inputSchema: { conversation_id: z.string(), message: z.string().trim().min(1).max(MAX_MESSAGE_LENGTH) },
    },
    async ({ conversation_id, message }) =>
      toToolResult({ status: await post.send(conversationId, conversation_id, message) }),
  );
  return server;
}
