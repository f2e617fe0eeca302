import { z } from 'zod';
import { isRecord, parseJson } from '../../../common/values.ts';

/** What the old rows have in common. A field that cannot be read is absent; it does not cost its row. */

export const text = z.string().min(1).optional().catch(undefined);
export const time = z.number().optional().catch(undefined);
export const flag = z.unknown().optional().transform(Boolean);

export function fromJson<Value>(schema: z.ZodType<Value>): z.ZodType<Value> {
  return z.preprocess((value) => (typeof value === 'string' ? parseJson(value) : value), schema);
}

/** Older versions spelled the same fields in camel case. */
export function inSnakeCase(value: unknown): Record<string, unknown> {
  const entries = Object.entries(isRecord(value) ? value : {});
  return Object.fromEntries(entries.map(([name, field]) => [toSnakeCase(name), field]));
}

/** Spelled like this in messages to this day. */
const KEPT_NAMES = /^(raw[A-Z].*|workspacePath|cronMeta|teammateMessage|sender[A-Z].*|confirmationDetails)$/;
/** What an agent or a text's placeholders call their own. */
const KEPT_VALUES = /^(args|input|output|params|raw(In|Out)put)$/;

export function inSnakeCaseThroughout(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inSnakeCaseThroughout);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [
      KEPT_NAMES.test(name) ? name : toSnakeCase(name),
      KEPT_VALUES.test(name) ? field : inSnakeCaseThroughout(field),
    ]),
  );
}

function toSnakeCase(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}

export function record<Shape extends z.ZodRawShape>(shape: Shape) {
  return z.preprocess(inSnakeCase, z.object(shape));
}

export const textList = fromJson(z.array(z.string()).catch([]));

/** A row that is sound, but cannot be used. */
export class UnusableRowError extends Error {}
