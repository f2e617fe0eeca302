import type { FileChange } from './tool-call.ts';

export interface PermissionOption {
  /** A text, or a locale key that takes `params`. */
  label: string;
  value: string;
  kind?: AcpPermissionOption['kind'];
  params?: Record<string, string>;
}

/** What tools of the application ask about. Windows have words for it in the user's language. */
export type OwnTool =
  | 'generate_media'
  | 'orvel_open_preview'
  | 'orvel_send_message'
  | 'create_task'
  | 'update_task'
  | 'delete_task'
  | 'import_skill'
  | 'attach_skill'
  | 'create_assistant'
  | 'add_mcp_server'
  | 'replace_mcp_server'
  | 'test_mcp_server'
  | 'check_model';

/** What its lines do not say of a change: that the agent keeps it to itself, that the file goes, or was written meanwhile. */
export type ChangeNote = 'untoldChange' | 'deletion' | 'changedSince';

export interface ProposedFile extends FileChange {
  /** Where a file that moves is now. */
  old_name?: string;
  notes?: ChangeNote[];
}

/**
 * What a "yes" covers. Each agent has its own way of saying it, which the backend alone reads. Whoever asks the user only
 * puts it into words.
 */
export interface RequestScope {
  own_tool?: OwnTool;
  /** What the agent says about it, such as a plan to approve, in Markdown. */
  description?: string;
  command?: string;
  /** How the command runs, such as outside of the sandbox; without one, all that the tool gets and no file tells. */
  settings?: Record<string, unknown>;
  /** Where the command runs, unless that is the conversation's own folder. */
  directory?: string;
  file_changes?: ProposedFile[];
}

export interface PermissionContent extends RequestScope {
  call_id: string;
  id?: string;
  title?: string;
  /** "exec", "edit", "info", "read", "fetch" or another word. */
  action?: string;
  command_type?: string;
  options: PermissionOption[];
  /** The tool's input as it is; also carries a form or a media quote. */
  raw_input?: Record<string, unknown>;
}

export interface AcpPermissionOption {
  option_id?: string;
  name: string;
  kind: 'allow_once' | 'allow_always' | 'reject_once' | 'reject_always';
}

export interface AcpPermissionContent extends RequestScope {
  session_id?: string;
  tool_call: { tool_call_id: string; title?: string; kind?: string; raw_input?: Record<string, unknown> };
  options: AcpPermissionOption[];
}

export interface AskQuestion {
  id?: string;
  header?: string;
  question: string;
  options?: { label: string; description?: string }[];
  multi_select?: boolean;
  is_secret?: boolean;
  /** False hides the free-text choice. */
  is_other?: boolean;
  /** It can be left without an answer. */
  is_optional?: boolean;
}

export interface AskContent {
  request_id: string;
  session_id?: string;
  questions: AskQuestion[];
}

export interface AskAnswer {
  id?: string;
  question: string;
  /** Free text travels as a label too. */
  labels: string[];
}

/** A request that still blocks the agent: a question when it has `questions`, else a permission. */
export interface Confirmation extends PermissionContent {
  id: string;
  /** Decides where among the rows its card stands. */
  created_at?: number;
  questions?: AskQuestion[];
}

export type ElicitationAnswer = { action: 'accept'; content: Record<string, unknown> } | { action: 'decline' };

/** Every form is valid for every request. With a refusal may come what the agent is to do instead. */
export type ConfirmationAnswer =
  string | { value: string; time_zone?: string; reason?: string } | { elicitation: ElicitationAnswer };

export interface ConfirmationRemoved {
  conversation_id: string;
  /** The call id, or the request id of a question. */
  id: string;
}
