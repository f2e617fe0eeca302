import type { ApiConversation, ConversationRuntimeState } from '../../../common/records/conversation.ts';
import type { McpServerRef } from '../../../common/records/mcp.ts';

/** What an agent is started with. Fixed when the conversation is created, and never sent to a window. */
export interface Launch {
  agentId: string;
  /** The assistant's rules in Markdown; empty when it has none. */
  rules: string;
  /** Names of the skills that are on: the chosen ones and the auto-injected ones that were not switched off. */
  skills: string[];
  /** The chosen ones of them. The agent is given their text, and only told where the others are. */
  preloadedSkills?: string[];
  mcpServerIds: string[];
  /** Servers as the window described them. A stored server of the same id is fresher and wins. */
  sessionMcpServers: McpServerRef[];
  /** Wishes for the agent's options; absent means the agent's own default. */
  model?: string;
  mode?: string;
  thoughtLevel?: string;
  /** Absolute paths of the files that were attached when the conversation was created. */
  defaultFiles: string[];
}

export interface Choices extends Pick<Launch, 'model' | 'mode' | 'thoughtLevel'> {
  /** Whose `model` it is, for our own engine. */
  providerId?: string;
}

export interface PlacedConversation {
  /** Without the live fields. */
  conversation: ApiConversation;
  /** `extra.workspace`, which every conversation has. */
  workspace: string;
  isArchived: boolean;
}

export interface LaunchableConversation extends PlacedConversation {
  launch: Launch;
}

/** What the stored side needs of running agents. */
export interface LiveSessions {
  /** Laid over the record on every single read. Must not start an agent. */
  describe(conversationId: string): {
    runtime: ConversationRuntimeState;
    fork_capability?: { at_turn: boolean };
    prompt_capability?: { image: boolean; audio: boolean };
  };
  /** Before a delete and after an archive. Resolves when the turn has ended and nothing more will be written. */
  release(conversationId: string, reason: 'deleted' | 'archived'): Promise<void>;
  /** The stored `model` was replaced. */
  modelChanged(conversationId: string): void;
}

/** Methods that take an id throw NOT_FOUND when there is no such conversation. */
export interface ConversationService {
  /** With the live fields. */
  get(id: string): ApiConversation;
  /** The stored record alone, or nothing. */
  find(id: string): ApiConversation | undefined;
  assertExists(id: string): void;
  getPlaced(id: string): PlacedConversation;
  /** Also decrypts what the agent is started with. */
  getLaunchable(id: string): LaunchableConversation;
  /** The real paths of its project's folders: the workspace, and what the user has attached. */
  listFolders(id: string): string[];
  /** Merges keys into `extra` (`undefined` removes one). Windows are told only with `announce`. */
  patchExtra(id: string, patch: Record<string, unknown>, options?: { announce?: boolean }): void;
  /** A title made by the agent; ignored once the user has named the conversation. */
  suggestTitle(id: string, title: string): void;
  /** Moves `modified_at` to now and tells the windows. */
  touch(id: string): void;
  /**
   * The user changed model, mode or thought level: kept for the next start, mirrored to `extra.current_model_id`
   * and `extra.session_mode`, and remembered as the assistant's last used values, unless nobody has chosen them for that.
   */
  recordChoices(id: string, choices: Choices, options?: { isUsersChoice?: boolean }): void;
  /**
   * A new conversation in the same workspace, with the parent's launch data and its rows up to and including
   * `messageId` (a row id or a `msg_id`). `copyMore` follows the rows and `bind` runs with the last write, before the
   * windows hear of it.
   */
  fork(
    id: string,
    messageId: string,
    steps: { copyMore(forkId: string): Promise<void>; bind?(forkId: string): void },
  ): Promise<ApiConversation>;
  remove(id: string): Promise<void>;
}
