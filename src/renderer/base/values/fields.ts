/** Readers of single fields in records that come from outside. A value of the wrong kind counts as absent. */

export const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);

export const asBoolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined);

/** The first value that is a text and not empty. */
export const firstText = (...values: unknown[]) => values.map(asText).find(Boolean);

export function oneOf<Word extends string>(words: readonly Word[], value: unknown): Word | undefined {
  return words.find((word) => word === value);
}
