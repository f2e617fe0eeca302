import { CLIENT_SETTINGS_PATH } from '../../../../common/backend-client/config-service.ts';
import { httpRequest } from '../../../../common/backend-client/request.ts';
import { isRecord } from '../../../../common/values.ts';

/** The host's config store, where former versions kept everything. */
export interface ConfigFile {
  /** Throws when the file could not be read: that must not pass for "there was nothing". */
  readOrFail(key: string): unknown;
  getSync(key: string): unknown;
  set(key: string, value: unknown): Promise<unknown>;
}

/** A failed read fails its step, which would otherwise write old values over the present ones. */
export async function fetchExistingClientKeys(): Promise<Record<string, unknown>> {
  const settings: unknown = await httpRequest('GET', CLIENT_SETTINGS_PATH);
  return isRecord(settings) ? settings : {};
}

export async function setBackendClientPreferences(entries: Record<string, unknown>): Promise<void> {
  await httpRequest('PUT', CLIENT_SETTINGS_PATH, entries);
}

/** Without its flag a step only runs once more, and finds its work done. */
export async function setFlag(configFile: ConfigFile, flag: string, failureLine: string): Promise<void> {
  await configFile.set(flag, true).catch((error: unknown) => console.warn(failureLine, error));
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
