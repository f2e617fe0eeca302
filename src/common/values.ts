export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value of a JSON text, or `undefined` when the text is not JSON. */
export function parseJson(text: string): unknown {
  // Absent settings come as "". To locate an error, the browser parses the whole script again, 0.1 s at the start.
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    // Text that is not JSON is an ordinary answer here: the caller decides what it means.
    return undefined;
  }
}

/** The address that a text is, or `undefined`. Browsers of before 2024 don't have `URL.parse`. */
export function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    // No address is an ordinary answer, as with text that is not JSON.
    return undefined;
  }
}

/** Whether a failure carries this `code`, as Node.js system errors ("ENOENT") and our own coded errors do. */
export function hasErrorCode(error: unknown, ...codes: string[]): boolean {
  return isRecord(error) && typeof error.code === 'string' && codes.includes(error.code);
}

/** What a caught value says, for people. */
export function errorMessage(error: unknown): string {
  return isRecord(error) && typeof error.message === 'string' ? error.message : String(error);
}

/** Why a request failed, which `fetch` keeps in the error's cause, and of a proxy that refuses in that one's cause. */
export function rootMessage(error: unknown): string {
  const deeper = isRecord(error) && error.cause ? rootMessage(error.cause) : '';
  return deeper || errorMessage(error);
}

/** For records that leave a field out rather than carry it empty: laid over another, it would wipe the value below. */
export function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  const copy = { ...fields };
  for (const key in copy) if (copy[key] === undefined) delete copy[key];
  return copy;
}

/** A field by its name in snake_case, also of a record that an older program wrote in camelCase. */
export function readField(record: unknown, name: string): unknown {
  const fields = fieldsOf(record);
  return fields[name] ?? fields[name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())];
}

/** The fields of a record; anything else has none. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** The items of a list; anything else has none. */
export function itemsOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** The texts of a list, without whatever else is in it. */
export function textsOf(value: unknown): string[] {
  return itemsOf(value).filter((item) => typeof item === 'string');
}
