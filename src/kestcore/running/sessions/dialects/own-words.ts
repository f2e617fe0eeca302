import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { McpServerStatus } from '../../../../common/records/mcp.ts';
import { textIn } from '../transcript/tool-rows.ts';

const codexStatusSchema = z.object({ codex: z.object({ threadStatus: z.object({ type: z.string() }) }) });

/** Codex says that it works, as it does by itself on a goal, and that its provider has failed for good. */
export function readActivity(meta: unknown): { isActive: boolean; hasFailed: boolean } | undefined {
  const status = codexStatusSchema.safeParse(meta).data?.codex.threadStatus;
  return status && { isActive: status.type === 'active', hasFailed: status.type === 'systemError' };
}

/** Codex writes a server's name as it does in the names of its tools. */
export const toToolName = (name: string) => name.replaceAll(/\W/g, '_');

export type ServerFailure = Pick<McpServerStatus, 'name' | 'reason' | 'needs_auth'>;

/** From the step or notice with which Codex and Claude tell of an MCP server that did not start, or wants a sign-in. */
export function readServerFailure(update: SessionUpdate): ServerFailure | undefined {
  if (update.sessionUpdate === 'tool_call') {
    const [, name] = /^mcp_startup\.(.+)\.[^.]+$/.exec(update.toolCallId) ?? [];
    return name ? { name: decodeURIComponent(name), reason: textIn(update) ?? '' } : undefined;
  }
  if (update.sessionUpdate !== 'notice') return undefined;
  const [, name, signIn] = /^MCP server "(.+)" (?:failed to start|(needs authentication))$/.exec(update.title) ?? [];
  return name ? { name, reason: update.description ?? '', ...(signIn && { needs_auth: true }) } : undefined;
}
