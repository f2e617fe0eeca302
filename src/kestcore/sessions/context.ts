import type { ProcessRegistry } from '../acp/service.ts';
import type { AgentService } from '../agents/service.ts';
import type { ArtifactService } from '../artifacts/service.ts';
import type { Butler } from '../butler/service.ts';
import type { ConversationService } from '../conversations/service.ts';
import type { FileService } from '../files/service.ts';
import type { McpService } from '../mcp/service.ts';
import type { MessageService } from '../messages/service.ts';
import type { ProviderService } from '../providers/service.ts';
import type { Broadcast } from '../realtime/events.ts';
import type { SettingsService } from '../settings/service.ts';
import type { SkillService } from '../skills/service.ts';
import type { SessionStore } from './store.ts';

/** The parts of the backend that sessions work with. */
export interface SessionContext {
  store: SessionStore;
  registry: ProcessRegistry;
  broadcast: Broadcast;
  agents: AgentService;
  artifacts: Pick<ArtifactService, 'locateVersion'>;
  butler: Pick<Butler, 'serversFor'>;
  conversations: ConversationService;
  files: FileService;
  mcp: McpService;
  messages: MessageService;
  providers: ProviderService;
  settings: SettingsService;
  skills: SkillService;
}
