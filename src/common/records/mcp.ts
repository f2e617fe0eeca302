export type McpTransport =
  | { type: 'stdio'; command: string; args: string[]; env: Record<string, string> }
  | { type: 'http' | 'sse' | 'streamable_http'; url: string; headers?: Record<string, string> };

export interface McpToolInfo {
  name: string;
  description: string;
  input_schema?: Record<string, unknown>;
  _meta?: Record<string, unknown>;
}

export interface McpServer {
  id: string;
  name: string;
  description?: string;
  enabled: boolean;
  transport: McpTransport;
  tools?: McpToolInfo[];
  last_test_status?: 'testing' | 'connected' | 'disconnected' | 'error';
  last_connected?: number;
  created_at: number;
  updated_at: number;
  original_json: string;
  builtin: boolean;
}

/** The body of create, import and update. */
export type McpServerPayload = Pick<McpServer, 'name' | 'description' | 'transport' | 'original_json' | 'builtin'>;

export type McpServerRef = Pick<McpServer, 'id' | 'name' | 'transport'>;

/** A server handed to one agent session. */
export type SessionMcpServer = McpServerRef;

/** What became of a server when the session started. */
export interface McpServerStatus {
  id: string;
  name: string;
  status: 'loaded' | 'failed' | 'unsupported';
  /** Which tools of a loaded server the model does not get. */
  reason?: string;
  /** It failed for want of a sign-in. */
  needs_auth?: true;
}

export interface McpConnectionTest {
  success: boolean;
  tools?: McpToolInfo[];
  /** The server wants an OAuth sign-in; it is spelled either way. */
  needsAuth?: boolean;
  needs_auth?: boolean;
  error?: string;
  code?: string;
  details?: Record<string, unknown>;
}

/** A server as an agent's command-line tool has it configured. */
export interface AgentMcpServerEntry
  extends Pick<McpServer, 'name' | 'description' | 'enabled' | 'transport' | 'last_test_status' | 'tools'> {
  importable: boolean;
  import_skip_reason?: string;
}

export interface AgentMcpConfig {
  /** The agent's backend. */
  source: string;
  servers: AgentMcpServerEntry[];
}

/** Names that differ only in letter case or in blanks around them mean the same server. */
export function toMcpNameKey(name: string): string {
  return name.trim().toLowerCase();
}
