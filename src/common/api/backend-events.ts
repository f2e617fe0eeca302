/*
 * Ties the name of each backend event to the type of its payload, with no code that runs.
 * `BackendEvents` is the table and `BackendEventName` its keys, so a new entry is at once a valid
 * name, and a misspelt one does not compile where that type is asked for. Some payloads, such as
 * that of `agents.changed`, promise no fields: they say that something changed, and a listener has
 * to fetch the new state itself. The channel events carry records in the backend's own form, which
 * differ from those that the application uses.
 */
import type { RuntimeStatus } from '../records/application.ts';
import type { Artifact } from '../records/artifact.ts';
import type { ConfirmationRemoved } from '../records/confirmation.ts';
import type { ConversationListChange, SessionRateLimit } from '../records/conversation.ts';
import type { CronJob } from '../records/cron.ts';
import type { MessageStatusChange, UserMessageCreated } from '../records/message.ts';
import type { LiveFileContent, PreviewRequest } from '../records/preview.ts';
import type { ResponseStreamEvent } from '../records/stream.ts';
import type {
  MemberRuntimeStatus,
  SlotRezu,
  TeamMailboxMessage,
  TeamRun,
  TeamSessionStatus,
  TeamTask,
} from '../records/team.ts';
import type { TurnCompletedEvent } from '../records/turn.ts';
import type { ApiAuthorizedUser, ApiPairingRequest, ApiPluginStatus } from './channel-mappers.ts';

/**
 * Puts the team's id on a payload. `Fields` is `unknown` when left out, and an intersection with
 * `unknown` adds nothing, so a bare `OfTeam` is just `{ team_id: string }`.
 */
type OfTeam<Fields = unknown> = { team_id: string } & Fields;
/**
 * Adds the slot within the team: `OfSlot<{ status: string }>` comes to `{ team_id, slot_id, status
 * }`. An event about a slot thus names its team too, and a listener can pass over those of other
 * teams without looking the slot up.
 */
type OfSlot<Fields = unknown> = OfTeam<{ slot_id: string } & Fields>;

/** Every event that the backend sends to the windows, with its payload. Sender and listeners are typed by this. */
export interface BackendEvents {
  'message.stream': ResponseStreamEvent;
  'message.userCreated': UserMessageCreated;
  'message.statusChanged': MessageStatusChange;
  'conversation.artifact': Artifact;
  'conversation.listChanged': ConversationListChange;
  'confirmation.remove': ConfirmationRemoved;
  'turn.completed': TurnCompletedEvent;

  'sessionMessage.rateLimited': SessionRateLimit;

  'fileStream.contentUpdate': LiveFileContent;
  'preview.open': PreviewRequest;
  'ppt-preview.status': { state: string };
  'word-preview.status': { state: string };
  'excel-preview.status': { state: string };

  /** A former version's history has not come whole. */
  'legacy.import-stopped': { file: string };

  'system-settings:language-changed': { language: string };
  'system-settings:client-changed': { keys: string[] };
  'runtime.statusChanged': RuntimeStatus;

  'agents.changed': object;
  'assistants.changed': object;
  'providers.changed': object;
  'memory.changed': object;
  /** The code for signing in that the settings show may be of no more use. */
  'webui.qrTokenSpent': object;
  'extensions.state-changed': unknown;
  'hub.state-changed': unknown;

  'cron.job-created': CronJob;
  'cron.job-updated': CronJob;
  'cron.job-removed': { job_id: string };
  'cron.job-executed': { job_id: string };

  'team.agentStatusChanged': OfSlot<{ status: string; last_message?: string }>;
  'team.agentSpawned': OfSlot;
  'team.agentRemoved': OfSlot;
  'team.agentRenamed': OfSlot;
  'team.agentRuntimeStatusChanged': OfSlot<{ conversation_id: string; status: MemberRuntimeStatus; error?: string }>;
  'team.listChanged': OfTeam;
  'team.created': OfTeam;
  'team.removed': OfTeam;
  'team.renamed': OfTeam;
  'team.teammateMessage': OfTeam;
  'team.sessionStatusChanged': OfTeam<{ status: TeamSessionStatus }>;
  'team.taskChanged': OfTeam<{ task?: TeamTask }>;
  'team.mailboxChanged': OfTeam<{ message: TeamMailboxMessage }>;
  'team.sessionChanged': OfTeam;
  'team.runAccepted': TeamRun;
  'team.runStarted': TeamRun;
  'team.runUpdated': TeamRun;
  'team.runCompleted': TeamRun;
  'team.runCancelled': TeamRun;
  'team.runFailed': TeamRun;
  'team.childTurnStarted': OfSlot;
  'team.childTurnCompleted': OfSlot;
  'team.childTurnCancelled': OfSlot;
  'team.slotRezuChanged': OfTeam<{ slot_rezu: SlotRezu }>;

  'channel.pairing-requested': ApiPairingRequest;
  'channel.plugin-status-changed': { plugin_id: string; status: ApiPluginStatus };
  'channel.user-authorized': ApiAuthorizedUser;
}

/**
 * Derived from the table, so that names and payloads cannot drift apart. `BackendEvents[Name]`
 * leads from a name to its payload: `'cron.job-removed'` gives `{ job_id: string }`.
 */
export type BackendEventName = keyof BackendEvents;
