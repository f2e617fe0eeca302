import { MEDIA_RATIOS } from '../../../common/records/media.ts';
import { isRecord } from '../../../common/values.ts';
import type { StoredJob } from './jobs.ts';
import { type Reference, toDataUrl } from './media-files.ts';
import type { KeyedProfile } from './profiles.ts';

export type Wish = Pick<StoredJob, 'model' | 'prompt' | 'ratio'> & { options: Omit<StoredJob['options'], 'files'> };

const PLACEHOLDER = /\{\{(\w+)\}\}/g;
const SIDE_STEP = 16;
/** These models refuse any other size. */
const FIXED_SIZES: [RegExp, string[]][] = [
  [/gpt-image-1/i, ['1024x1024', '1536x1024', '1024x1536']],
  [/dall-e-3/i, ['1024x1024', '1792x1024', '1024x1792']],
  [/dall-e-2/i, ['1024x1024']],
];
/** The fewest and the most pixels that these models make, and the longest side. */
const SIZE_LIMITS: [RegExp, number, number, number][] = [
  [/gpt-image-/i, 655_360, 3840 * 2160, 3840],
  [/seedream-4[.-]5/i, 2560 * 1440, 4096 * 4096, Infinity],
  [/seedream-5/i, 2560 * 1440, 3225 * 3225, Infinity],
];
/** These models take pictures as first and last frames only. */
const FRAMES_ONLY = /seedance-1[.-]\d-pro/i;

/** The body of one order. Values go into the parsed template, so no prompt can change its shape. */
export function fillTemplate(profile: KeyedProfile, wish: Wish, references: Reference[]): Record<string, unknown> {
  const { options } = wish;
  const images = references.filter(({ kind }) => kind === 'image').map(toDataUrl);
  const values = new Map<string, unknown>([
    ['model', wish.model],
    ['prompt', wish.prompt],
    ['ratio', wish.ratio],
    ['size', chooseSize(profile, wish)],
    ['resolution', options.resolution?.replace(/P$/, 'p')],
    ['duration', options.duration],
    ['generateAudio', options.generateAudio],
    // Some models refuse the field even when it asks for nothing.
    ['cameraFixed', options.cameraFixed || undefined],
    ['image', images[0]],
    ['images', images.length > 0 ? images : undefined],
    ['references', references.length > 0 ? toContentParts(references, wish) : undefined],
  ]);

  function fill(node: unknown): unknown {
    if (Array.isArray(node)) return node.flatMap((entry) => fill(entry) ?? []);
    if (isRecord(node)) {
      const fields = Object.entries(node).map(([name, field]) => [name, fill(field)]);
      return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
    }
    if (typeof node !== 'string') return node;
    // Alone in its text, a placeholder keeps the type of its value.
    const [, name] = /^\{\{(\w+)\}\}$/.exec(node) ?? [];
    return name ? values.get(name) : node.replace(PLACEHOLDER, (_, inner: string) => String(values.get(inner) ?? ''));
  }

  const body = fill(JSON.parse(profile.requestTemplate));
  return isRecord(body) ? body : {};
}

export function findNearestRatio(aspect: number): string {
  return findNearest(MEDIA_RATIOS, aspect);
}

function chooseSize({ platform }: KeyedProfile, { model, ratio, options }: Wish): string {
  const aspect = toAspect(ratio);
  const fixed = FIXED_SIZES.find(([names]) => names.test(model));
  if (fixed) return findNearest(fixed[1], aspect);
  // Ark's models have a least size above 1K.
  const thousands = Number(/^([1-4])K$/i.exec(options.resolution ?? '')?.[1] ?? (platform === 'ark' ? 2 : 1));
  const [, fewest = 0, most = Infinity, longest = Infinity] = SIZE_LIMITS.find(([names]) => names.test(model)) ?? [];
  const wished = Math.min((1024 * thousands) ** 2, most, longest ** 2 / Math.max(aspect, 1 / aspect));
  const round = wished < fewest ? Math.ceil : Math.floor;
  // To a few digits, or a root that is a hair off would cost a step.
  const countSteps = (factor: number) => Number((Math.sqrt(Math.max(wished, fewest) * factor) / SIDE_STEP).toFixed(6));
  const side = (factor: number) => round(countSteps(factor)) * SIDE_STEP;
  return `${side(aspect)}x${side(1 / aspect)}`;
}

function findNearest(shapes: readonly string[], aspect: number): string {
  const distance = (shape: string) => Math.abs(Math.log(toAspect(shape) / aspect));
  return shapes.reduce((best, shape) => (distance(shape) < distance(best) ? shape : best));
}

function toAspect(shape: string): number {
  const [width = 1, height = 1] = shape.split(/[:x]/).map(Number);
  return width / height;
}

/** How many frames the references are for; nothing when they are plain references. */
export function countFrames({ model, options: { referenceMode = 'auto' } }: Pick<Wish, 'model' | 'options'>) {
  if (referenceMode === 'auto') return FRAMES_ONLY.test(model) ? 2 : undefined;
  return referenceMode === 'first_frame' ? 1 : 2;
}

function toContentParts(references: Reference[], wish: Wish) {
  const frames = ['first_frame', 'last_frame'].slice(0, countFrames(wish) ?? 0);
  return references.map((reference, index) => {
    const type = `${reference.kind}_url`;
    return { type, [type]: { url: toDataUrl(reference) }, role: frames[index] ?? `reference_${reference.kind}` };
  });
}
