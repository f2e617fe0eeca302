/*
 * Names the services that the team code is handed, each cut down to the methods it may call where
 * a narrower view is enough. Functions elsewhere pick still fewer of these fields, so their
 * signatures show what they depend on.
 */
import type { Database } from '../../base/database/database.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { AgentService } from '../../data/agents/service.ts';
import type { AssistantService } from '../../data/assistants/service.ts';
import type { AuthService } from '../../data/auth/service.ts';
import type { Conversations } from '../../data/conversations/service.ts';
import type { FileService } from '../../data/files/service.ts';
import type { MessageService } from '../../data/messages/service.ts';
import type { ProviderService } from '../../data/providers/service.ts';
import type { TeamStore } from '../../data/teams/store.ts';
import type { SessionService } from '../../running/sessions/service.ts';

/**
 * Each name here must be a key of SessionService, or the Pick below does not compile.
 */
type Hearing = 'onAgentStopped' | 'onCancelAll' | 'onFrame' | 'onRequest' | 'onTurnEnded';
type Steering = 'cancel' | 'describe' | 'ensure' | 'park' | 'renewLease' | 'reset' | 'restart' | 'send' | 'setOption';
/** For messages that wait in a queue of ours. */
type Showing = 'showWaiting' | 'showTaken' | 'showDropped';

/** What teams work with. Only those who join others take it whole. */
export interface TeamParts {
  agents: Pick<AgentService, 'find'>;
  assistants: Pick<AssistantService, 'get' | 'list' | 'setUp'>;
  auth: Pick<AuthService, 'getUser'>;
  broadcast: Broadcast;
  conversations: Conversations;
  database: Pick<Database, 'transaction'>;
  files: FileService;
  messages: MessageService;
  providers: Pick<ProviderService, 'list'>;
  /**
   * A further session method has to be named in one of the three unions before team code can call
   * it.
   */
  sessions: Pick<SessionService, Hearing | Steering | Showing | 'addContributor'>;
  store: TeamStore;
}
