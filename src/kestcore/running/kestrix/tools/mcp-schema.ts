import { Ajv2020 } from 'ajv/dist/2020.js';
import { fieldsOf, isRecord, itemsOf, textsOf } from '../../../../common/values.ts';

type Schema = Record<string, unknown>;

const MAX_LENGTH = 100_000;
/** Each costs another look at the whole schema. */
const MAX_FAULTS = 10;
/** What holds further schemas: by name, and directly or in a list. */
const SCHEMAS_BY_NAME = ['properties', 'patternProperties', '$defs', 'definitions'];
const SCHEMAS = [
  'items',
  'prefixItems',
  'additionalProperties',
  'anyOf',
  'oneOf',
  'allOf',
  'not',
  'if',
  'then',
  'else',
];

const ajv = new Ajv2020({ strict: false, validateFormats: false, logger: false });

/**
 * What a server says of a tool's input, in a form that every provider takes. One that it refuses would stop each chat
 * that has the server. Where that is impossible it throws.
 */
export function toAcceptedSchema(given: Schema) {
  const text = JSON.stringify(given);
  if (text.length > MAX_LENGTH) throw new Error('It is too long for a model');
  const plainNames = new Map<string, string>();

  /** Some providers take only plain names, and some servers have fields such as "$filter". */
  function toPlain(name: string): string {
    if (/^[\w.-]{1,64}$/.test(name)) return name;
    let plain = plainNames.get(name) ?? name.replace(/[^\w.-]/g, '_').slice(0, 50);
    while (!plainNames.has(name) && (text.includes(`"${plain}"`) || [...plainNames.values()].includes(plain)))
      plain += '_';
    plainNames.set(name, plain);
    return plain;
  }

  function mend(schema: unknown): unknown {
    if (!isRecord(schema)) return schema;
    const mended = mapFields(schema, (value, key) => {
      if (key === 'required') return textsOf(value).map(toPlain);
      if (SCHEMAS_BY_NAME.includes(key)) {
        const parts = mapFields(fieldsOf(value), mend);
        return key === 'properties' ? mapNames(parts, toPlain) : parts;
      }
      if (SCHEMAS.includes(key)) return Array.isArray(value) ? value.map(mend) : mend(value);
      return value;
    });
    // Before they were limits of their own, they said whether "minimum" and "maximum" are.
    for (const key of ['exclusiveMinimum', 'exclusiveMaximum'])
      if (typeof mended[key] === 'boolean') delete mended[key];
    const isList = [mended.type].flat().includes('array');
    return isList && !isRecord(mended.items) ? { ...mended, items: {} } : mended;
  }

  const inputSchema = toOneObject(withoutFaults(fieldsOf(mend(given))));
  const originalNames = new Map([...plainNames].map(([name, plain]) => [plain, name]));

  function restore(input: unknown): unknown {
    if (Array.isArray(input)) return input.map(restore);
    if (!isRecord(input)) return input;
    return mapNames(mapFields(input, restore), (name) => originalNames.get(name) ?? name);
  }
  return {
    inputSchema,
    /** Gives an input that follows the schema the names that the server knows. */
    restore: (input: Schema) => (originalNames.size > 0 ? fieldsOf(restore(input)) : input),
  };
}

/** Leaves out what the present JSON Schema doesn't know, such as the type "any". */
function withoutFaults({ $schema: _, ...given }: Schema): Schema {
  let schema = given;
  for (let count = 0; count < MAX_FAULTS; count += 1) {
    if (ajv.validateSchema(schema)) return schema;
    schema = fieldsOf(without(schema, ajv.errors?.[0]?.instancePath, ''));
  }
  throw new Error('This is no JSON Schema');
}

function without(value: unknown, fault: string | undefined, place: string): unknown {
  function keep(name: string | number, part: unknown): unknown[] {
    const path = `${place}/${String(name).replaceAll('~', '~0').replaceAll('/', '~1')}`;
    return path === fault ? [] : [without(part, fault, path)];
  }
  if (Array.isArray(value)) return value.flatMap((item, index) => keep(index, item));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, part]) => keep(name, part).map((kept) => [name, kept])),
  );
}

/** Providers take no choice between objects at the top, so this one has the fields of all of them. */
function toOneObject(root: Schema): Schema {
  function flatten({ $ref, allOf, anyOf, oneOf, enum: _enum, not: _not, ...own }: Schema): Schema {
    const flattenAll = (list: unknown) => itemsOf(list).map((part) => flatten(fieldsOf(part)));
    const [, holder = '', name = ''] = /^#\/(\$defs|definitions)\/(.+)$/.exec(String($ref)) ?? [];
    const needed = [own, ...flattenAll([fieldsOf(root[holder])[name]].filter(isRecord)), ...flattenAll(allOf)];
    const choices = [flattenAll(anyOf), flattenAll(oneOf)];

    const fields = [...needed, ...choices.flat()].flatMap(({ properties }) => Object.entries(fieldsOf(properties)));
    const properties = [...Map.groupBy(fields, ([field]) => field)].map(([field, namesakes]) => {
      const kinds = new Map(namesakes.map(([, schema]) => [JSON.stringify(schema), schema]));
      return [field, kinds.size > 1 ? { anyOf: [...kinds.values()] } : namesakes[0]?.[1]];
    });
    const neededInAll = choices.flatMap(([first, ...others]) =>
      textsOf(first?.required).filter((field) => others.every(({ required }) => textsOf(required).includes(field))),
    );
    const required = new Set([...needed.flatMap((part) => textsOf(part.required)), ...neededInAll]);
    return { ...own, properties: Object.fromEntries(properties), required: [...required] };
  }
  return { ...flatten(root), type: 'object' };
}

function mapFields(fields: Schema, change: (value: unknown, name: string) => unknown): Schema {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, change(value, name)]));
}

function mapNames(fields: Schema, change: (name: string) => string): Schema {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [change(name), value]));
}
