/*
 * Gives an agent one tool, which passes its message to `post.send`; the sender is the conversation
 * the server was made for, so the agent can name only the receiver.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { toToolResult } from '../../base/tool-server/service.ts';
import type { Post } from './post.ts';

/**
 * Counted in UTF-16 units after trimming, so blanks at the ends do not use it up.
 */
const MAX_MESSAGE_LENGTH = 50_000;

export function createMessageTools(post: Post, conversationId: string): McpServer {
  const server = new McpServer({ name: 'conversations', version: '1' });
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
