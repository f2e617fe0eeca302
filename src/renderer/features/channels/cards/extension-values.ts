import type { ExtensionChannelField, ExtensionChannelMeta } from '../../../../common/records/channel.ts';

export type FieldValues = Record<string, unknown>;

export const WECOM_BOT_TYPE = 'ext-wecom-bot';
const WECOM_BOT_WEBHOOK_PATH = '/ext-wecom-bot/webhook';
const DEFAULT_WEBUI_URL = 'http://localhost:25808';

export function listFields(meta: ExtensionChannelMeta = {}): ExtensionChannelField[] {
  return [...(meta.credentialFields ?? []), ...(meta.configFields ?? [])];
}

/** What was typed, over the fields' defaults. */
export function withDefaults(meta: ExtensionChannelMeta | undefined, typed: FieldValues): FieldValues {
  return { ...Object.fromEntries(listFields(meta).map((field) => [field.key, field.default])), ...typed };
}

export function findMissingField(meta: ExtensionChannelMeta | undefined, values: FieldValues) {
  return meta?.credentialFields?.find(({ key, required }) => required && (values[key] ?? '') === '');
}

/** By the locale key of their label. */
export function listCallbackAddresses(
  server: { localUrl?: string; networkUrl?: string } | undefined,
  { publicBaseUrl }: FieldValues,
) {
  const bases = {
    callbackLocal: server?.localUrl || DEFAULT_WEBUI_URL,
    callbackLan: server?.networkUrl,
    callbackPublic: typeof publicBaseUrl === 'string' ? publicBaseUrl.trim().replace(/\/+$/, '') : undefined,
  };
  return Object.entries(bases).flatMap(([key, base]) =>
    base ? { labelKey: `settings.wecom.${key}`, url: base + WECOM_BOT_WEBHOOK_PATH } : [],
  );
}
