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

export interface PermissionContent {
  call_id: string;
  own_tool?: OwnTool;
  id?: string;
  title?: string;
  /** What the agent says about it, such as a plan to approve, in Markdown. */
  description?: string;
  /** "exec", "edit", "info", "read", "fetch" or another word. */
  action?: string;
  command_type?: string;
  options: PermissionOption[];
  /** The tool's input; also carries a form or a media quote. */
  raw_input?: Record<string, unknown>;
  /** What the call would do to files. */
  file_changes?: FileChange[];
  /** Where the command would run, unless that is the conversation's own folder. */
  directory?: string;
}

export interface AcpPermissionOption {
  option_id?: string;
  name: string;
  kind: 'allow_once' | 'allow_always' | 'reject_once' | 'reject_always';
}

export interface AcpPermissionContent {
  session_id?: string;
  tool_call: { tool_call_id: string; title?: string; kind?: string; raw_input?: Record<string, unknown> };
  own_tool?: OwnTool;
  /** What the agent says about it, such as a plan to approve, in Markdown. */
  description?: string;
  options: AcpPermissionOption[];
  file_changes?: FileChange[];
  directory?: string;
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
