/** What the host and the backend agree on in the account edition. */

/** With this secret the host opens sessions at the backend. Neither ever stores it. */
export const BOOTSTRAP_SECRET_VARIABLE = 'KESTCORE_BOOTSTRAP_SECRET';
export const BOOTSTRAP_SECRET_HEADER = 'x-kestcore-bootstrap-secret';
export const EXTERNAL_SESSIONS_PATH = '/api/auth/internal/external-sessions';
export const CSRF_COOKIE = 'kestui-csrf-token';
export const CSRF_HEADER = 'x-csrf-token';

/** Address and key are absent while nobody is signed in. */
export const GATEWAY_URL_VARIABLE = 'KESTCORE_GATEWAY_URL';
export const GATEWAY_KEY_VARIABLE = 'KESTCORE_GATEWAY_KEY';

/** Below the data folder, and below the work folder, it holds one folder for each account. */
export const ACCOUNTS_FOLDER = 'accounts';

export interface GatewayAccess {
  /** Ends in "/v1". */
  baseURL: string;
  apiKey: string;
}

export interface ExternalSession {
  access_token: string;
  csrf_token: string;
  expires_at_ms: number;
}

/** Opens the budget of one piece of an agent's work, with POST /tasks of the gateway. */
export interface TaskRequest {
  /** A turn's id, when it is for a turn. */
  id: string;
  conversationId: string;
  model: string;
  workspace: string;
}

/** What a task has used; the answer of DELETE /tasks/{id}. */
export interface TaskReceipt {
  /** The code with which its last call of a model was refused. */
  refusal?: string;
  model_calls_used: number;
  model_calls_remaining: number;
  reserved_quota: number;
  media_jobs: { id: string; status: string }[];
}

/** The refusals after which a task can go on with a new budget. */
export const PAUSING_REFUSALS: readonly string[] = ['task_budget_exhausted', 'task_execution_limit_reached'];
