import type { ResponseStreamEvent, StreamFrameType } from '../../../../common/records/stream.ts';
import type { MessageStore } from '../../../state/messages/message-store.ts';
import { isErrorTipsEvent, toChatMessage } from '../../../state/messages/transform.ts';

/** These say nothing about whether the agent still thinks. */
const SIDE_FRAMES = new Set<StreamFrameType>([
  'thought',
  'start',
  'request_trace',
  'acp_context_usage',
  'acp_model_info',
  'acp_config_option',
  'codex_model_info',
  'available_commands',
  'slash_commands_updated',
  'agent_status',
  'user_content',
  'teammate_message',
  'skill_suggest',
  'cron_trigger',
  'config_changed',
]);

/** Closes a thinking row, with its duration, when the agent says that it is done or goes on to something else. */
export function createThinkingTimer(store: MessageStore): (frame: ResponseStreamEvent) => void {
  let open: { msgId: string; startedAt: number } | undefined;

  function close(frame: ResponseStreamEvent, msg_id: string, duration: number | undefined): void {
    const data = { content: '', status: 'done', duration };
    const { conversation_id, created_at } = frame;
    const id = `${msg_id}-thinking-done`;
    const row = toChatMessage({ type: 'thinking', data, conversation_id, msg_id, created_at });
    store.addOrUpdateMessage(row && { ...row, id });
  }

  function closeOpen(frame: ResponseStreamEvent, duration?: number): void {
    if (open) close(frame, open.msgId, duration ?? Math.max(0, (frame.created_at ?? Date.now()) - open.startedAt));
    open = undefined;
  }

  function readThinking(frame: ResponseStreamEvent<'thinking'>): void {
    const { msg_id, data, created_at = Date.now() } = frame;
    const duration = data.duration ?? data.duration_ms;
    if (data.status !== 'done') {
      if (open?.msgId !== msg_id) open = { msgId: msg_id, startedAt: created_at };
    } else if (open?.msgId === msg_id) {
      closeOpen(frame, duration);
    } else if (store.snapshot().some((row) => row.type === 'thinking' && row.msg_id === msg_id)) {
      // The row came with the history, in a window that was opened while the agent thought.
      if (duration !== undefined) close(frame, msg_id, duration);
    }
  }

  return (frame) => {
    if (frame.type === 'thinking') readThinking(frame);
    else if (isErrorTipsEvent(frame)) open = undefined;
    else if (!SIDE_FRAMES.has(frame.type)) closeOpen(frame);
  };
}
