import type { ClientContext, SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { ConfigOption } from '../../../common/records/config-option.ts';

const optionalText = z
  .string()
  .nullish()
  .transform((text) => text ?? undefined);
const named = { name: z.string(), description: optionalText };
const choiceSchema = z.object({ value: z.string(), ...named });

const selectSchema = z.object({
  id: z.string(),
  ...named,
  category: optionalText,
  type: z.literal('select'),
  currentValue: z.string(),
  options: z.array(z.union([choiceSchema, z.object({ options: z.array(choiceSchema) })])),
});

const stateSchema = z.object({
  configOptions: z.array(z.unknown()).catch([]),
  modes: z
    .object({ currentModeId: z.string(), availableModes: z.array(z.object({ id: z.string(), ...named })) })
    .optional()
    .catch(undefined),
  models: z
    .object({ currentModelId: z.string(), availableModels: z.array(z.object({ modelId: z.string(), ...named })) })
    .optional()
    .catch(undefined),
});

export type OptionCategory = 'mode' | 'model' | 'thought_level';

const CATEGORY_BY_ID: Record<string, OptionCategory> = {
  mode: 'mode',
  model: 'model',
  thought_level: 'thought_level',
  reasoning_effort: 'thought_level',
};

export type SessionOptions = ReturnType<typeof createSessionOptions>;

interface OptionSettings {
  /** Offered in place of the agent's own models, when it is pointed at a service that has others. */
  models?: ConfigOption['options'];
  onChange?(): void;
}

/** A session's options as its agent last told them. `opened` is the answer that opened the session. */
export function createSessionOptions(
  agent: ClientContext,
  sessionId: string,
  opened: unknown,
  { models, onChange = () => {} }: OptionSettings = {},
) {
  const read = (state: unknown) =>
    readOwnOptions(state).map((option) =>
      models && option.category === 'model' ? { ...option, options: models } : option,
    );
  let own = read(opened);
  let changeCount = 0;
  const standIns = readStandIns(opened).filter(({ category }) => !own.some((option) => option.category === category));
  const list = () => [...own, ...standIns];
  const ofCategory = (category: OptionCategory) => list().find((option) => option.category === category);

  /** Takes a new list from an update or an answer that has `configOptions`. */
  function replace(state: unknown): void {
    own = read(state);
    onChange();
  }

  function show(option: ConfigOption | undefined, value: string): void {
    if (!option) return;
    option.current_value = value;
    onChange();
  }

  function observe(update: SessionUpdate): void {
    if (update.sessionUpdate === 'config_option_update') replace(update);
    if (update.sessionUpdate === 'current_mode_update') show(ofCategory('mode'), update.currentModeId);
  }

  /** Resolves to whether the agent's state now shows the value. */
  async function set(id: string, value: string): Promise<boolean> {
    changeCount += 1;
    try {
      await request(id, value);
    } finally {
      changeCount -= 1;
    }
    return list().some((option) => option.id === id && option.current_value === value);
  }

  async function request(id: string, value: string): Promise<void> {
    if (!standIns.some((option) => option.id === id)) {
      const answer = await agent.request('session/set_config_option', { sessionId, configId: id, value });
      if (answer?.configOptions?.length) return replace(answer);
    } else if (id === 'mode') await agent.request('session/set_mode', { sessionId, modeId: value });
    else await agent.request('session/set_model', { sessionId, modelId: value });
    // The older calls answer no state, and Droid tells its own a moment later: that they succeed has to do.
    const option = list().find((candidate) => candidate.id === id);
    show(option, value);
  }

  return { list, ofCategory, replace, observe, set, isChanging: () => changeCount > 0 };
}

function readOwnOptions(state: unknown): ConfigOption[] {
  return (stateSchema.safeParse(state).data?.configOptions ?? []).flatMap((raw) => {
    const select = selectSchema.safeParse(raw).data;
    if (!select) return [];
    const { currentValue, options, category = CATEGORY_BY_ID[select.id], ...rest } = select;
    const choices = options.flatMap((entry) => ('options' in entry ? entry.options : [entry]));
    return [{ ...rest, category, current_value: currentValue, options: choices }];
  });
}

/** Older agents offer just modes and models, which windows expect as options too. */
function readStandIns(state: unknown): ConfigOption[] {
  const { modes, models } = stateSchema.safeParse(state).data ?? {};
  const standIns: ConfigOption[] = [];
  const add = (id: OptionCategory, name: string, current_value: string, options: ConfigOption['options']) =>
    standIns.push({ id, name, category: id, type: 'select', current_value, options });
  if (modes) {
    const choices = modes.availableModes.map(({ id, ...texts }) => ({ value: id, ...texts }));
    add('mode', 'Mode', modes.currentModeId, choices);
  }
  if (models) {
    const choices = models.availableModels.map(({ modelId, ...texts }) => ({ value: modelId, ...texts }));
    add('model', 'Model', models.currentModelId, choices);
  }
  return standIns;
}
