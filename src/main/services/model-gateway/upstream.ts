/** What the gateway needs of the signed-in account. */
export interface Upstream {
  /** Sends a request to one of the service's OpenAI-compatible paths. Rejects when there is no answer. */
  relay(request: RelayedRequest): Promise<Response>;
  openBudget(task: { id: string; model: string }): Promise<Budget>;
  releaseBudget(id: string): Promise<void>;
}

export interface RelayedRequest {
  method: string;
  /** Below "/v1". */
  path: string;
  contentType?: string;
  body?: Buffer;
  budgetId?: string;
  signal: AbortSignal;
}

export interface Budget {
  id: string;
  reserved_quota: number;
  model_calls: number;
}

/** The message of a refusal is a code, by which windows choose the error card. */
export class Refusal extends Error {
  /** Agents try again after 429 and 5xx, and after nothing else. */
  readonly status: number;

  constructor(code: string, status = 400) {
    super(code);
    this.status = status;
  }
}

const SERVICE_CODES = /^(orvel_credits_insufficient|model_unavailable|task_(budget_[a-z_]+|execution_limit_reached))$/;

/** Nothing for a fault of the request itself, such as too long a context: its sender has to read that as it is. */
export function toRefusal(status: number, serviceCode: string | undefined): Refusal | undefined {
  if (serviceCode && SERVICE_CODES.test(serviceCode)) return new Refusal(serviceCode);
  if (status === 401) return new Refusal('account_session_expired');
  if (status === 402) return new Refusal('orvel_credits_insufficient');
  if (status === 429) return new Refusal('model_rate_limited', status);
  return status >= 500 ? new Refusal('model_request_failed', status) : undefined;
}
