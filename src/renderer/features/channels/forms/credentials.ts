import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { createKeeper } from '../../../base/forms/unsaved.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import type { ChannelActions } from '../cards/statuses.ts';
import { type LivePlatform, PLATFORM_TEXTS } from '../platforms.ts';

export type TypedCredentials = Record<string, string | undefined>;

/** Typed for a platform and not stored yet. */
export const unsavedCredentials = createKeeper<TypedCredentials>();

export interface CredentialField {
  name: string;
  /** Locale keys, as are `blank` and `wrongPrefix`. */
  label: string;
  description: string;
  /** Left out, the field is optional. */
  sample?: string;
  isPlain?: boolean;
  blank?: string;
  prefix?: string;
  wrongPrefix?: string;
}

interface CredentialForm {
  /** Given, the platform takes an application's id and secret; else it takes a bot's token. */
  namespace?: string;
  consoleUrl?: string;
  fields: CredentialField[];
  toTest(values: Record<string, string>): { token: string; extra_config?: Record<string, unknown> };
}

export type CredentialPlatform = Exclude<LivePlatform, 'weixin'>;

const SECRET_SAMPLE = 'x'.repeat(18);
const testToken: CredentialForm['toTest'] = ({ token = '' }) => ({ token });

export const CREDENTIAL_FORMS: Record<CredentialPlatform, CredentialForm> = {
  telegram: { fields: [tokenField('token', 'botToken', '123456:ABC-DEF')], toTest: testToken },
  discord: { fields: [tokenField('token', 'discordBotToken', 'MTA')], toTest: testToken },
  slack: {
    fields: [slackField('token', 'slackBotToken', 'xoxb-'), slackField('app_token', 'slackAppToken', 'xapp-')],
    toTest: testToken,
  },
  lark: {
    namespace: 'settings.lark',
    consoleUrl: 'https://open.feishu.cn/document/develop-an-echo-bot/introduction',
    fields: [
      { ...applicationField('app_id', 'lark.appId', 'cli_xxxxxxxxxx'), isPlain: true },
      applicationField('app_secret', 'lark.appSecret', SECRET_SAMPLE),
      { name: 'encrypt_key', label: 'settings.lark.encryptKey', description: 'settings.lark.encryptKeyDesc' },
      {
        name: 'verification_token',
        label: 'settings.lark.verificationToken',
        description: 'settings.lark.verificationTokenDesc',
      },
    ],
    toTest: ({ app_id, app_secret }) => ({ token: '', extra_config: { app_id, app_secret } }),
  },
  dingtalk: {
    namespace: 'settings.dingtalk',
    fields: [
      { ...applicationField('client_id', 'dingtalk.clientId', 'dingxxxxxxxxxx'), isPlain: true },
      applicationField('client_secret', 'dingtalk.clientSecret', SECRET_SAMPLE),
    ],
    toTest: ({ client_id = '', client_secret }) => ({ token: client_id, extra_config: { app_secret: client_secret } }),
  },
};

/** Asks the platform about what was typed and, when it agrees, switches the channel on with it. */
export async function testAndEnable(
  platform: CredentialPlatform,
  typed: TypedCredentials,
  { enable }: ChannelActions,
): Promise<void> {
  const { fields, toTest, namespace = 'settings.assistant' } = CREDENTIAL_FORMS[platform];
  const texts = PLATFORM_TEXTS[platform];
  const credentials = Object.fromEntries(
    fields.map(({ name }) => [name, typed[name]?.trim() ?? ''] as const).filter(([, value]) => value),
  );
  const blank = fields.find(({ name, sample }) => sample && !credentials[name]);
  const warning = blank
    ? (blank.blank ?? texts.missingCredentials)
    : fields.find(({ name, prefix }) => prefix && !credentials[name]?.startsWith(prefix))?.wrongPrefix;
  if (warning) return toast.warning(i18n.t(warning));

  const answer = await ipcBridge.channel.testPlugin
    .invoke({ plugin_id: platform, ...toTest(credentials) })
    .catch((error: unknown) => ({ success: false, error: getErrorMessage(error), bot_username: undefined }));
  if (!answer.success) return toast.error(answer.error || i18n.t(`${namespace}.connectionFailed`));
  toast.success(i18n.t(`${namespace}.connectionSuccess`, { username: answer.bot_username || 'unknown' }));
  if (await enable(platform, { credentials }, texts.enabled)) unsavedCredentials.forget(platform);
}

function tokenField(name: string, key: string, start: string): CredentialField {
  const label = `settings.assistant.${key}`;
  return { name, label, description: `${label}Desc`, sample: `${start}...` };
}

function slackField(name: string, key: string, prefix: string): CredentialField {
  const field = tokenField(name, key, prefix);
  return { ...field, prefix, blank: `${field.label}Required`, wrongPrefix: `${field.label}Prefix` };
}

function applicationField(name: string, key: string, sample: string): CredentialField {
  return { name, label: `settings.${key}`, description: `settings.${key}DescSuffix`, sample };
}
