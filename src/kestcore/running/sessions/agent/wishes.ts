import type { ConfigOption } from '../../../../common/records/config-option.ts';
import { isAgentRefusal, type OptionCategory, type SessionOptions } from '../../../base/acp/service.ts';
import { isUnattendedMode } from '../../../data/agents/unattended-mode.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import type { Reports } from './reports.ts';

/** Gives a session that has just been opened the conversation's model, mode and thought level. */
export async function applyWishes(
  options: SessionOptions,
  launchable: LaunchableConversation,
  set: (id: string, value: string) => Promise<void>,
): Promise<void> {
  // The model goes first, because it decides which thought levels there are.
  const wishes: [OptionCategory, string | undefined][] = [
    ['model', launchable.launch.model],
    ['mode', wishedMode(launchable)],
    ['thought_level', launchable.launch.thoughtLevel],
  ];
  for (const [category, wish] of wishes) {
    const option = options.ofCategory(category);
    const choice = option && findChoice(option, wish);
    if (choice && option.current_value !== choice.value) await set(option.id, choice.value);
  }
}

/** Once: what is used instead counts as chosen from then on. */
export function tellMissingWishes(
  { conversations }: Pick<SessionContext, 'conversations'>,
  options: SessionOptions,
  launchable: LaunchableConversation,
  reports: Reports,
): void {
  const [model, mode] = [options.ofCategory('model'), options.ofCategory('mode')];
  const wishes = { model: launchable.launch.model, mode: wishedMode(launchable) };
  if (wishes.model && model?.options.length && !model.options.some(({ value }) => value === wishes.model)) {
    reports.modelWithdrawn(wishes.model, model);
    conversations.recordChoices(launchable.conversation.id, { model: model.current_value });
  }
  // "default" stands for whatever the agent begins with.
  if (!wishes.mode || wishes.mode === 'default' || !mode?.options.length || mode.current_value === wishes.mode) return;
  if (!findChoice(mode, wishes.mode)) reports.modeMissing(wishes.mode, mode);
}

/** Whether the agent refuses this mode because it does not trust its folder. It has no other way to tell. */
export async function isRefusedForTrust(options: SessionOptions, refusedMode: string): Promise<boolean> {
  const option = options.ofCategory('mode');
  const mode = option?.current_value;
  if (!option || !mode || mode === refusedMode) return false;
  try {
    await options.set(option.id, refusedMode);
  } catch (error) {
    return isAgentRefusal(error) && /untrusted/.test(JSON.stringify([error.message, error.data]));
  }
  await options.set(option.id, mode);
  return false;
}

/** The agent may have left the chosen mode by itself, as when a plan is accepted. */
function wishedMode({ conversation, launch }: LaunchableConversation): string | undefined {
  return conversation.extra.session_mode ?? launch.mode;
}

/** An agent's adapters have different names for the mode in which it never asks. */
function findChoice({ options }: ConfigOption, wish = '') {
  const same = options.find(({ value }) => value === wish);
  return same ?? (isUnattendedMode(wish) ? options.find(({ value }) => isUnattendedMode(value)) : undefined);
}
