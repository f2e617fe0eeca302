import { isRecord, parseJson } from '../../../../common/values.ts';
import { asText } from '../../../base/values/fields.ts';

/** Reads the first text under one of the given names, from a payload or its JSON text. */
export function createPayloadReader(payload: unknown): (...names: string[]) => string {
  const parsed = typeof payload === 'string' ? parseJson(payload) : payload;
  const fields = isRecord(parsed) ? parsed : {};
  return (...names) => names.map((name) => asText(fields[name])).find((text) => text !== undefined) ?? '';
}
