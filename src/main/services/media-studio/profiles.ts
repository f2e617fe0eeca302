import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { MediaProfile, MediaProfileDraft } from '../../../common/records/media.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { translate } from '../../base/language/translator.ts';
import { parseInput } from './input.ts';
import { openSealedFile } from './sealed-file.ts';

const seconds = z.number().int().positive();
const draftSchema = z.object({
  id: z.string().min(1).optional(),
  name: z.string().trim().min(1),
  kind: z.enum(['image', 'video']),
  platform: z.enum(['ark', 'compatible']),
  protocol: z.enum(['openai', 'json']),
  baseUrl: z.url({ protocol: /^https?$/ }),
  apiKey: z.string().trim(),
  model: z.string().trim().min(1),
  enabled: z.boolean(),
  createPath: z.string().trim().min(1),
  editPath: z.string().trim(),
  queryPath: z
    .string()
    .trim()
    .regex(/^$|:task_id/, 'It must hold ":task_id"'),
  resultField: z.string().trim().min(1),
  statusField: z.string().trim(),
  requestTemplate: z.string().refine((text) => isRecord(parseJson(text)), 'It must be a JSON object'),
  durationRange: z.tuple([seconds, seconds]).refine(([least, most]) => least <= most, 'The shorter one comes first'),
  supportsReferenceImage: z.boolean(),
  supportsReferenceVideo: z.boolean(),
  supportsReferenceAudio: z.boolean(),
});
const storedSchema = z.array(draftSchema.required({ id: true }));

/** With its key: never for a window or a log. */
export type KeyedProfile = MediaProfileDraft & { id: string };

export function withoutKey({ apiKey, ...profile }: KeyedProfile): MediaProfile {
  return { ...profile, hasKey: apiKey !== '' };
}

export async function openProfileStore(folder: string) {
  const file = openSealedFile(folder, 'profiles.enc.json');
  const stored = await file.read();
  let profiles: KeyedProfile[] = storedSchema.parse(stored ?? []);
  const inTurn = createSerialQueue();

  async function replace(next: KeyedProfile[]): Promise<void> {
    await file.write(next);
    profiles = next;
  }

  /** Whoever may not see a key must not be able to have it sent to a server of their choice. */
  function keyFor({ id, baseUrl, apiKey }: Pick<MediaProfileDraft, 'id' | 'baseUrl' | 'apiKey'>): string {
    const former = profiles.find((profile) => profile.id === id);
    if (apiKey || !former?.apiKey) return apiKey;
    if (URL.parse(baseUrl)?.origin === new URL(former.baseUrl).origin) return former.apiKey;
    throw new Error(translate('settings.media.failures.enterKeyAgain'));
  }

  return {
    hasEverBeenWritten: stored !== undefined,
    keyFor,
    list: () => profiles,

    save: (input: unknown) =>
      inTurn(async (): Promise<KeyedProfile> => {
        const draft = parseInput(draftSchema, input);
        const profile = { ...draft, id: draft.id ?? randomUUID(), apiKey: keyFor(draft) };
        const index = profiles.findIndex(({ id }) => id === profile.id);
        await replace(index < 0 ? [...profiles, profile] : profiles.with(index, profile));
        return profile;
      }),

    /** Adds those whose model at its address is not here yet, and answers them. */
    addMissing: (inputs: readonly unknown[]) =>
      inTurn(async (): Promise<KeyedProfile[]> => {
        const drafts = inputs.map((input) => parseInput(draftSchema, input));
        const added: KeyedProfile[] = [];
        for (const draft of drafts) {
          const isSame = ({ baseUrl, model }: KeyedProfile) => baseUrl === draft.baseUrl && model === draft.model;
          if (![...profiles, ...added].some(isSame)) added.push({ ...draft, id: randomUUID() });
        }
        if (added.length > 0) await replace([...profiles, ...added]);
        return added;
      }),

    remove: (id: string) => inTurn(() => replace(profiles.filter((profile) => profile.id !== id))),
  };
}
