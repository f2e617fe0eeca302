/*
 * Carries out one change of an agent's setting and reports it in a toast. The caller supplies the
 * function that sends the change; the list of options it resolves to shows whether the new value
 * is already in force. Failures end here as a message and a `false`, so callers need no catch of
 * their own for them.
 */
import type { ConfigOption } from '../../../common/records/config-option.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import { classifyAcpConfigError, getConfigErrorMessageKey } from './config-errors.ts';
import { isConfigValueObserved } from './config-options.ts';

/**
 * Keyed by the option's category, not its id. Other categories get the general success text.
 */
const SUCCESS_KEYS: Record<string, string> = {
  mode: 'agentMode.switchSuccess',
  model: 'agent.model.switchSuccess',
  thought_level: 'agent.thoughtLevel.switchSuccess',
};

/** Changes a setting of a running agent and tells the person how it went. False when that failed. */
export async function switchConfigOption(
  setConfigOption: (optionId: string, value: string) => Promise<ConfigOption[]>,
  { id, category }: Pick<RuntimeSelectOption, 'id' | 'category'>,
  value: string,
): Promise<boolean> {
  try {
    const isApplied = isConfigValueObserved(await setConfigOption(id, value), id, value);
    if (isApplied) toast.success(i18n.t(SUCCESS_KEYS[category] ?? 'common.success'));
    else toast.info(i18n.t('agentMode.switchPendingNextTurn'));
    // Also true while the change waits for the next turn: the result means that the request went
    // through, not that the value is in force.
    return true;
  } catch (error) {
    console.error(`Failed to switch ${category}:`, error);
    toast.error(i18n.t(getConfigErrorMessageKey(classifyAcpConfigError(error))));
    return false;
  }
}
