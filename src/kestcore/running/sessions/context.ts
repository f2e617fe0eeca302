import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { ProcessRegistry } from '../../base/acp/service.ts';
import type { BackendOptions } from '../../base/process/options.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { AgentService } from '../../data/agents/service.ts';
import type { ArtifactService } from '../../data/artifacts/service.ts';
import type { ComponentService } from '../../data/components/service.ts';
import type { ConversationService } from '../../data/conversations/service.ts';
import type { FileService } from '../../data/files/service.ts';
import type { McpService } from '../../data/mcp/service.ts';
import type { MessageService } from '../../data/messages/service.ts';
import type { ProviderService } from '../../data/providers/service.ts';
import type { SettingsService } from '../../data/settings/service.ts';
import type { SkillService } from '../../data/skills/service.ts';
import type { StandIns } from './agent/claude-stand-ins.ts';
import type { Doors } from './doors.ts';
import type { SessionStore } from './store.ts';
import type { Pictures } from './transcript/pictures.ts';

/** The parts of the backend that sessions work with. Only those who join others take it whole. */
export interface SessionContext {
  store: SessionStore;
  doors: Doors;
  pictures: Pictures;
  standIns: StandIns;
  /** To the windows, and to the drivers that listen. */
  sendFrame(frame: ResponseStreamEvent): void;
  options: Pick<BackendOptions, 'shouldDumpPrompts'>;
  registry: ProcessRegistry;
  broadcast: Broadcast;
  agents: AgentService;
  artifacts: Pick<ArtifactService, 'locateVersion' | 'copyDelivered' | 'endSlots'>;
  components: Pick<ComponentService, 'checkManagedCodex' | 'provideAdapter'>;
  conversations: ConversationService;
  files: FileService;
  mcp: McpService;
  messages: MessageService;
  providers: ProviderService;
  settings: SettingsService;
  skills: SkillService;
}
