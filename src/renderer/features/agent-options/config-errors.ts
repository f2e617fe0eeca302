import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { errorMessage } from '../../../common/values.ts';

const MESSAGE_KEYS = {
  command_ack: 'agent.config.commandAck',
  confirmation_timeout: 'agent.config.timeout',
  config_update_in_progress: 'agent.config.busy',
  config_not_observed: 'agent.config.failed',
  unknown: 'agent.config.failed',
};

export type ConfigErrorClass = keyof typeof MESSAGE_KEYS;

const NAMED_IN_MESSAGE = ['command_ack', 'config_update_in_progress', 'config_not_observed'] as const;
const BUSY_CODES = ['config_update_in_progress', 'TEAM_MEMBER_RUNTIME_STARTING', 'runtime_restarting'];

export function classifyAcpConfigError(error: unknown): ConfigErrorClass {
  const named = NAMED_IN_MESSAGE.find((word) => errorMessage(error).includes(word));
  if (named || !isBackendHttpError(error)) return named ?? 'unknown';
  if (error.code === 'confirmation_timeout') return 'confirmation_timeout';
  return BUSY_CODES.includes(error.code) ? 'config_update_in_progress' : 'unknown';
}

export function getConfigErrorMessageKey(errorClass: ConfigErrorClass): string {
  return MESSAGE_KEYS[errorClass];
}
