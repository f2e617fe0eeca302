import { findMode } from '../../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../../common/records/config-option.ts';
import { isAgentRefusal, type OptionCategory, type SessionOptions } from '../../../base/acp/service.ts';
import { findAskingMode } from '../../../data/agents/modes.ts';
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
    if (!option || option.current_value === wish) continue;
    const value = category === 'mode' ? chooseMode(option, wish) : findValue(option, wish);
    if (value && option.current_value !== value) await set(option.id, value);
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
    conversations.recordChoices(launchable.conversation.id, { model: model.current_value }, { isUsersChoice: false });
  }
  if (mode && isMissing(mode, wishes.mode)) reports.modeMissing(wishes.mode, mode);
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
  const { session_mode = launch.mode } = conversation.extra;
  // Where Codex had come to another adapter, chats that asked the person were once put into the mode that asks a model.
  return session_mode === 'agent' && launch.mode === 'auto' ? launch.mode : session_mode;
}

/** Where nobody has chosen a mode, or the chosen one is gone, the person is asked. */
function chooseMode(option: ConfigOption, wish: string | undefined): string | undefined {
  return findMode(option.options, wish)?.value ?? findAskingMode(option);
}

/** "default" stands for whatever a chat begins with. */
function isMissing({ options, current_value }: ConfigOption, wish: string | undefined): wish is string {
  const isChoice = wish && wish !== 'default' && wish !== current_value;
  return Boolean(isChoice && options.length > 0 && !findMode(options, wish));
}

function findValue({ options }: ConfigOption, wish: string | undefined): string | undefined {
  return options.find(({ value }) => value === wish)?.value;
}
