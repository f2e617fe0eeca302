/** Failures of the cloud account. The first code that occurs in a text wins, and one is part of another. */
const MANAGED_ERROR_KINDS = Object.entries({
  orvel_credits_insufficient: 'credits',
  credits_or_model_unavailable: 'legacy',
  model_unavailable: 'model',
  account_session_expired: 'session',
  model_rate_limited: 'rate',
  model_request_failed: 'request',
  model_request_interrupted: 'request',
  task_budget_authorization_required: 'budget',
  task_budget_unavailable: 'budget',
  task_budget_exhausted: 'budgetExhausted',
  task_budget_insufficient: 'budgetInsufficient',
  account_service_unavailable: 'request',
  task_execution_limit_reached: 'executionLimit',
  task_run_not_authorized: 'taskAuthorization',
  task_session_expired: 'taskAuthorization',
  task_authorization_unavailable: 'taskConnection',
  ORVEL_CODEX_BUNDLE_UNAVAILABLE: 'runtime',
});

/** The `kind` names its title and body in `conversation.managedError`. */
export function findManagedError(text: string): { code: string; kind: string } | undefined {
  const found = MANAGED_ERROR_KINDS.find(([code]) => text.includes(code));
  return found && { code: found[0], kind: found[1] };
}
