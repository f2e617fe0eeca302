export interface ToolCallContent {
  call_id: string;
  name?: string;
  status?: 'pending' | 'running' | 'completed' | 'error' | 'canceled';
  input?: unknown;
  args?: Record<string, unknown>;
  output?: unknown;
  description?: string;
}

export type ToolConfirmationDetails = { title?: string } & (
  | { type: 'edit'; file_name: string; file_diff: string }
  | { type: 'exec'; command: string }
  | { type: 'info'; prompt: string; urls?: string[] }
  | { type: 'mcp'; server_name: string; tool_name: string; tool_display_name?: string }
);

export type FileChange = {
  file_name: string;
  /** A unified diff. */
  file_diff: string;
};

export type ToolResultDisplay = string | FileChange | { img_url: string; relative_path?: string; text?: string };

export interface ToolGroupItem {
  call_id: string;
  name: string;
  status: 'Executing' | 'Confirming' | 'Pending' | 'Success' | 'Error' | 'Canceled';
  description?: string;
  /** The arguments of the call. */
  input?: unknown;
  confirmationDetails?: ToolConfirmationDetails;
  result_display?: ToolResultDisplay;
}

/** A tool's result as the agent reports it; agents add fields of their own. */
export interface ToolResultRecord {
  result?: string;
  saved_path?: string;
  image?: { path: string; mime_type?: string; source?: string };
  result_omitted?: true;
  result_omitted_reason?: string;
  result_bytes?: number;
  [field: string]: unknown;
}

export type AcpToolCallItem =
  /** A `truncated` text lacks its beginning. */
  | { type: 'content'; content: { type: string; text?: string; truncated?: boolean } }
  | { type: 'diff'; path: string; old_text?: string | null; new_text: string }
  | { type: 'terminal'; terminal_id: string };

export type AcpToolCallStatus = 'pending' | 'in_progress' | 'completed' | 'failed';

/** An update carries only the fields that changed, but `content` is always the whole list. */
export interface AcpToolCallUpdate {
  tool_call_id: string;
  status?: AcpToolCallStatus;
  /** With the status "failed": the user refused it, or it was cut off. */
  is_cancelled?: boolean;
  title?: string;
  kind?: string;
  content?: AcpToolCallItem[];
  locations?: { path: string; line?: number | null }[];
  rawInput?: unknown;
  raw_input?: unknown;
  rawOutput?: ToolResultRecord;
  raw_output?: ToolResultRecord;
}

export interface AcpToolCallContent {
  update: AcpToolCallUpdate;
  /** The backend shortened the record for a compact page. */
  _compact?: { truncated: boolean };
}

export interface AcpTerminalOutputContent {
  terminal_id: string;
  command?: string;
  /** All output so far. */
  output: string;
  truncated?: boolean;
  /** Absent while the command runs. */
  exit_status?: { exit_code?: number | null; signaled?: boolean };
}
