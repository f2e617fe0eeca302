import { fieldsOf, isRecord, itemsOf } from '../../../src/common/values.ts';

export type Fields = Record<string, unknown>;

/** One answer of the model. A list of texts is streamed piece by piece. */
export interface StubReply {
  reasoning?: string | string[];
  text?: string | string[];
  /**
   * The engine's tools: ReadFile {path}, WriteFile {path, content}, Edit {path, old_string, new_string},
   * ListDirectory {path}, Search {pattern}, Shell {command}, UpdatePlan {entries}. A text `input` is sent as it is.
   */
  toolCalls?: { name: string; input: unknown; id?: string }[];
  usage?: { input: number; output: number };
  /** "length" is an answer that was cut at its limit. With null the stream ends without a reason. */
  finishReason?: 'length' | null;
  pieceDelayMs?: number;
  /** After the text the stream stays open until this settles or the caller leaves. */
  holdUntil?: Promise<unknown>;
  /** After the text there are only signs of life until this settles. */
  thinksUntil?: Promise<unknown>;
  /** The connection is cut after the text, or after the whole answer. */
  breaksOff?: boolean | 'at the end';
  /** After the text the stream brings this error. */
  streamError?: string;
  /** By default the caller may try again after a millisecond. A `body` takes the place of the official shape. */
  error?: { status: number; message: string; retryAfterMs?: number; body?: unknown };
}

/** How one kind of provider is spoken to, and what it does not take. */
export interface ProviderApi {
  path: RegExp;
  /** The first of these is why the real service refuses the request, much in its own words. */
  findFaults(body: Fields, model: string): Iterable<string>;
  /** `pieces` are sent one by one, and then all of `rest`. The serial number is new for each answer. */
  answer(reply: StubReply, body: Fields, serial: number): { pieces: Fields[]; rest: Fields[] };
  /** An error in the middle of a stream. */
  interrupt(message: string): Fields;
}

export const piecesOf = (spoken: string | string[] | undefined) => [spoken ?? []].flat();

export const argumentsOf = (input: unknown) => (typeof input === 'string' ? input : JSON.stringify(input));

export const usageOf = ({ usage = { input: 10, output: 5 } }: StubReply) => usage;

export function* findToolFaults(tools: { name: unknown; schema: unknown }[], isAnthropic: boolean): Iterable<string> {
  if (tools.length > 128 && !isAnthropic) yield `Invalid 'tools': array too long. Expected 128, got ${tools.length}`;
  for (const [index, { name, schema }] of tools.entries()) {
    if (!/^[\w-]{1,64}$/.test(String(name))) yield `tools.${index}.name: String should match pattern (${name})`;
    if (tools.findIndex((tool) => tool.name === name) !== index) yield `Tool names must be unique (${name})`;
    const where = isAnthropic ? `tools.${index}.input_schema` : `Invalid schema for function '${name}'`;
    const { type, ...rest } = fieldsOf(schema);
    if (type !== 'object') yield `${where}: schema must have type 'object'`;
    const forbidden = ['oneOf', 'anyOf', 'allOf', ...(isAnthropic ? [] : ['enum', 'not'])].find((key) => key in rest);
    if (forbidden) yield `${where}: ${forbidden} is not supported at the top level`;
    yield* findSchemaFaults(schema, where, isAnthropic);
  }
}

function* findSchemaFaults(schema: unknown, where: string, isAnthropic: boolean): Iterable<string> {
  const fields = fieldsOf(schema);
  if (isAnthropic) {
    const odd = Object.keys(fieldsOf(fields.properties)).find((name) => !/^[\w.-]{1,64}$/.test(name));
    if (odd) yield `${where}: Property keys should match pattern (${odd})`;
    if (typeof fields.exclusiveMinimum === 'boolean') yield `${where}: JSON schema is invalid (draft 2020-12)`;
  } else if (fields.type === 'array' && !fields.items) yield `${where}: array schema missing items`;
  const parts = [fields.items, fields.additionalProperties, ...Object.values(fieldsOf(fields.properties))];
  const choices = ['anyOf', 'oneOf', 'allOf'].flatMap((key) => itemsOf(fields[key]));
  for (const part of [...parts, ...choices].filter(isRecord)) yield* findSchemaFaults(part, where, isAnthropic);
}
