/** What the host, its gateway and the backend agree on outside the API itself. */

/** The environment variable in which the host hands its per-launch secret to the backend. */
export const HOST_SECRET_VARIABLE = 'KESTCORE_HOST_SECRET';
export const HOST_SECRET_HEADER = 'x-kestcore-host-secret';
/** Sent beside the secret, so that the backend can keep provider keys from windows. */
export const CALLER_HEADER = 'x-kestcore-caller';
export type DesktopCaller = 'host' | 'window';

/** Where browsers reach the front server. */
export const DEFAULT_WEBUI_PORT = 25808;

export const LISTENING_LINE_PREFIX = 'KESTCORE_LISTENING ';
export const READY_LINE = 'KESTCORE_READY';

/**
 * The backend's threads for files. A network drive that has gone keeps one for each file that is asked for, and with
 * Node.js' usual four, every conversation would soon stand still.
 */
export const FILE_THREADS = '64';

/** Relative to the backend's data folder. */
export const AGENT_PROCESS_REGISTRY_FILE = 'runtime/agent-process-registry.json';

export interface AgentProcessEntry {
  pid: number;
  conversation_id: string;
  agent_type: string;
  registered_at_ms: number;
  process_group_id?: number;
}

/** The close code of a socket whose session is not authorised. */
export const SOCKET_UNAUTHORIZED_CODE = 1008;
