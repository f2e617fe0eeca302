import type { Conversation } from '../../../../common/records/conversation.ts';
import type { ConversationRuntimeView } from '../../../state/conversations/runtime-view.ts';
import type { AgentState } from '../stream/agent-state.ts';
import type { TeamRuntimeBinding } from '../team-binding.ts';

/** What the parts of a live chat share. */
export interface OpenChat {
  id: string;
  /** "acp" for every agent but the built-in engine. */
  type: 'acp' | 'kestrix';
  conversation: Conversation;
  backend: string;
  agentName: string | undefined;
  agent: AgentState;
  runtime: ConversationRuntimeView;
  team?: TeamRuntimeBinding;
}
