import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';

const SPOKEN_MODE = /^\[MODE_UPDATE\] (\w+)$/;

/** Gemini tells only as a piece of its reply that it has changed its mode, as after "Allow for this session". */
export function hearSpokenMode(update: SessionUpdate): SessionUpdate {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return update;
  const currentModeId = SPOKEN_MODE.exec(update.content.text)?.[1];
  return currentModeId ? { sessionUpdate: 'current_mode_update', currentModeId } : update;
}
