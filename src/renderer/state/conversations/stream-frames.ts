/*
 * Sorts the frames of a response stream by type: those of an agent at work, those that ask for a
 * confirmation and those that end the stream. Both permission types are in the first two groups,
 * while `ask` is only in the second.
 */
import type { ResponseStreamEvent, StreamFrameType } from '../../../common/records/stream.ts';

export const GENERATING_STREAM_TYPES: ReadonlySet<StreamFrameType> = new Set([
  'content',
  'start',
  'thought',
  'thinking',
  'tool_group',
  'tool_call',
  'acp_tool_call',
  'acp_permission',
  'permission',
  'plan',
] as const);

export const CONFIRMATION_STREAM_TYPES: ReadonlySet<StreamFrameType> = new Set([
  'permission',
  'acp_permission',
  'ask',
] as const);

export function isTerminalStreamEvent(frame: ResponseStreamEvent): boolean {
  // These two types are terminal only with certain data; other tips and statuses leave the stream
  // open.
  if (frame.type === 'tips') return frame.data?.type === 'error';
  if (frame.type === 'agent_status') return frame.data?.status === 'error' || frame.data?.status === 'disconnected';
  return frame.type === 'finish' || frame.type === 'error';
}

/** The id under which the request of this frame is withdrawn later. */
export function getConfirmationIdFromStreamEvent(frame: ResponseStreamEvent): string | undefined {
  if (frame.type === 'ask') return frame.data?.request_id;
  // An empty call_id also falls back to `id`, which `??` would not do.
  if (frame.type === 'permission') return frame.data?.call_id || frame.data?.id;
  return frame.type === 'acp_permission' ? frame.data?.tool_call?.tool_call_id : undefined;
}
