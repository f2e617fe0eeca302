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
  reason?: string;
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
