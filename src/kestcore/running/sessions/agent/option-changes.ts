import type { ConfigOption, ConfigOptionAnswer } from '../../../../common/records/config-option.ts';
import { SELECT_MODEL_METHOD } from '../../../base/acp/kestrix-contract.ts';
import { ApiError } from '../../../base/errors.ts';
import { allowTime, withinTime } from '../../../base/waiting.ts';
import type { Choices } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { engineSessionMeta } from './kestrix.ts';
import type { AgentSession } from './session.ts';

const CONFIRMATION_LIMIT_MS = 15_000;

const MID_TURN_LIMIT_MS = 3_000;

const CHOICE_BY_CATEGORY = new Map<string | undefined, keyof Choices>([
  ['mode', 'mode'],
  ['model', 'model'],
  ['thought_level', 'thoughtLevel'],
]);

export type OptionChanges = ReturnType<typeof createOptionChanges>;

/** The user's changes to the options of one conversation's agent. */
export function createOptionChanges(
  { conversations, providers }: Pick<SessionContext, 'conversations' | 'providers'>,
  conversationId: string,
) {
  const forNextTurn = new Map<string, string>();
  let isChanging = false;

  async function change(
    session: AgentSession,
    id: string,
    value: string,
    isInTurn: boolean,
  ): Promise<ConfigOptionAnswer> {
    const { options } = session;
    const option = options.list().find((candidate) => candidate.id === id);
    if (!option) throw new ApiError('NOT_FOUND', `The agent has no option "${id}"`);
    if (!option.options.some((choice) => choice.value === value)) {
      throw new ApiError('BAD_REQUEST', `The option "${id}" has no value "${value}"`);
    }
    if (isChanging) throw new ApiError('config_update_in_progress', 'Another option is being changed');
    if (isInTurn) {
      forNextTurn.set(id, value);
      keep(option, value);
      // What the user no longer allows must not run for the rest of the turn. An agent that refuses gets it afterwards.
      if (option.category === 'mode') await allowTime(options.set(id, value), MID_TURN_LIMIT_MS);
      const holds = option.category === 'mode' && options.ofCategory('mode')?.current_value === value;
      if (holds && forNextTurn.get(id) === value) forNextTurn.delete(id);
      return { confirmation: holds ? 'observed' : 'pending_next_turn', config_options: options.list() };
    }

    forNextTurn.delete(id);
    isChanging = true;
    try {
      const isObserved = await withinTime(
        options.set(id, value),
        CONFIRMATION_LIMIT_MS,
        () => new ApiError('confirmation_timeout', 'The agent did not confirm the change in time'),
      );
      if (isObserved) keep(option, value);
      return { confirmation: isObserved ? 'observed' : 'command_ack', config_options: options.list() };
    } finally {
      isChanging = false;
    }
  }

  function keep({ category }: ConfigOption, value: string): void {
    const choice = CHOICE_BY_CATEGORY.get(category);
    if (choice) conversations.recordChoices(conversationId, { [choice]: value });
  }

  async function applyWaiting({ setIfAccepted }: AgentSession): Promise<void> {
    for (const [id, value] of forNextTurn) {
      forNextTurn.delete(id);
      await setIfAccepted(id, value);
    }
  }

  /** The options of kestrix depend on the conversation's model. */
  async function followModel({ id, connection, options }: AgentSession): Promise<void> {
    const model = engineSessionMeta(providers, conversations.getLaunchable(conversationId))?.kestrix.model;
    if (model) options.replace(await connection.agent.request(SELECT_MODEL_METHOD, { sessionId: id, model }));
  }

  return { change, applyWaiting, followModel };
}
