/*
 * Turns the raw input of a form request into a flat list of fields, and checks what is filled in
 * against them. One property that `toField` cannot read makes the whole form unsupported, since a
 * partial form would be checked by fewer rules than the agent gave. Values stay with the caller,
 * in a map keyed by field name: `isValidValue` judges them one by one, and `toElicitationContent`
 * turns them into the object to send. Both ask `isFilled`, so they agree on what counts as no
 * value.
 */
import { isFormRequest } from '../../../../common/permission-request.ts';
import { isRecord, parseUrl } from '../../../../common/values.ts';
import { asText, oneOf } from '../../../base/values/fields.ts';

const FIELD_TYPES = ['string', 'number', 'integer', 'boolean'] as const;
const FORMATS = ['email', 'uri', 'date', 'date-time'] as const;
/** Rules that the form could not check before it sends. */
const UNCHECKABLE_RULES = ['pattern', 'oneOf', 'anyOf', 'allOf'];

const isDate = (text: string) => !Number.isNaN(Date.parse(text));
/**
 * `Date.parse` alone takes more than a plain date, so `date` also tests the shape: "2025" parses
 * but lacks the shape, and "2025-13-01" has the shape but does not parse.
 */
const FORMAT_CHECKS: Record<(typeof FORMATS)[number], (text: string) => boolean> = {
  email: (text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text),
  uri: (text) => parseUrl(text) !== undefined,
  date: (text) => /^\d{4}-\d{2}-\d{2}$/.test(text) && isDate(text),
  'date-time': isDate,
};

export type FieldValue = string | number | boolean;
export type FormValues = ReadonlyMap<string, FieldValue>;

export interface ElicitationField {
  name: string;
  label: string;
  description?: string;
  type: (typeof FIELD_TYPES)[number];
  required: boolean;
  enum?: FieldValue[];
  minimum?: number;
  maximum?: number;
  minLength?: number;
  maxLength?: number;
  format?: (typeof FORMATS)[number];
}

export interface ElicitationSchemaResult {
  message?: string;
  fields: ElicitationField[];
  /** A form that is not can only be declined. */
  supported: boolean;
}

/** Nothing when the request is no form. */
export function parseElicitationSchema(input: unknown): ElicitationSchemaResult | undefined {
  if (!isFormRequest(input)) return undefined;
  const message = asText(input.message);
  const unsupported = { message, fields: [], supported: false };
  // Either spelling will do; the camel case one wins unless it is null or undefined.
  const schema = input.requestedSchema ?? input.requested_schema;
  if (!isRecord(schema) || schema.type !== 'object' || !isRecord(schema.properties)) return unsupported;
  const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
  const fields = Object.entries(schema.properties).map(([name, rules]) =>
    toField(name, rules, required.includes(name)),
  );
  if (!fields.every((field) => field !== undefined)) return unsupported;
  // A required name without a property could never be filled in: with only `a` described and `b`
  // required, the form is unsupported, though its fields are still returned.
  return { message, fields, supported: required.every((name) => fields.some((field) => field.name === name)) };
}

export function validateElicitationValues(fields: readonly ElicitationField[], values: FormValues): boolean {
  return fields.every((field) => isValidValue(field, values.get(field.name)));
}

export function isValidValue(field: ElicitationField, value: FieldValue | undefined): boolean {
  // Emptiness is settled first, so that an optional email field that was emptied passes and its
  // format is not tested.
  if (!isFilled(value)) return !field.required;
  // Choices are compared without conversion: with [1, 2], the number 2 passes and the text "2"
  // fails. Type, format and limits are not looked at after this.
  if (field.enum) return field.enum.includes(value);
  // `false` counts as filled, so it satisfies a required field.
  if (field.type === 'boolean') return typeof value === 'boolean';
  if (field.type === 'string') {
    if (typeof value !== 'string' || !isWithin(value.length, field.minLength, field.maxLength)) return false;
    return !field.format || FORMAT_CHECKS[field.format](value);
  }
  const isOfType = field.type === 'integer' ? Number.isInteger : Number.isFinite;
  return typeof value === 'number' && isOfType(value) && isWithin(value, field.minimum, field.maximum);
}

/** A field that was emptied again is left out: the empty text would break its rules. */
export function toElicitationContent(values: FormValues): Record<string, unknown> {
  return Object.fromEntries([...values].filter(([, value]) => isFilled(value)));
}

export function isFilled(value: FieldValue | undefined): value is FieldValue {
  return value !== undefined && value !== '';
}

function toField(name: string, rules: unknown, required: boolean): ElicitationField | undefined {
  if (!isRecord(rules) || UNCHECKABLE_RULES.some((rule) => isGiven(rules[rule]))) return undefined;
  const type = oneOf(FIELD_TYPES, rules.type);
  const format = oneOf(FORMATS, rules.format);
  const choices = Array.isArray(rules.enum) && rules.enum.every(isFieldValue) ? rules.enum : undefined;
  // A rule that is absent or null is fine, but one that is given and not understood is not: format
  // null passes, format "ipv4" turns the field down.
  if (!type || (isGiven(rules.format) && !format) || (isGiven(rules.enum) && !choices)) return undefined;
  const limits = [rules.minimum, rules.maximum, rules.minLength, rules.maxLength];
  // Null has to become undefined here, because the defaults of `isWithin` replace only undefined:
  // with null as the maximum, 3 <= null would be false.
  const [minimum, maximum, minLength, maxLength] = limits.map((each) => (typeof each === 'number' ? each : undefined));
  const texts = { label: asText(rules.title) ?? name, description: asText(rules.description) };
  return { name, ...texts, type, required, enum: choices, format, minimum, maximum, minLength, maxLength };
}

/** Agents write null for a rule that they do not set. */
function isGiven(rule: unknown): boolean {
  return rule !== undefined && rule !== null;
}

function isFieldValue(value: unknown): value is FieldValue {
  return ['string', 'number', 'boolean'].includes(typeof value);
}

/**
 * Both ends are allowed, so a minimum of 0 accepts 0.
 */
function isWithin(value: number, least = -Infinity, most = Infinity): boolean {
  return value >= least && value <= most;
}
