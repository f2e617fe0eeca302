import { createContext, use } from 'react';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { McpServerStatus } from '../../../common/records/mcp.ts';

/** The facts of the open conversation, for the composer, the list and the cards. */
export interface ConversationContextValue {
  conversation_id: string;
  type: 'acp' | 'kestrix';
  workspace?: string;
  /** The conversation can only be read. */
  hideSendBox?: boolean;
  cron_job_id?: string;
  loadedSkills?: string[];
  loadedMcpServers?: string[];
  loadedMcpStatuses?: McpServerStatus[];
  assistantId?: string;
  assistantAvatar?: string;
  forkCapability?: Conversation['fork_capability'];
  promptCapability?: Conversation['prompt_capability'];
}

export const ConversationContext = createContext<ConversationContextValue | null>(null);

/** Null outside a chat. */
export function useConversationContext(): ConversationContextValue | null {
  return use(ConversationContext);
}
