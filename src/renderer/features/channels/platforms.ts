/** In the order of their cards. */
export const LIVE_PLATFORMS = ['telegram', 'slack', 'discord', 'lark', 'dingtalk', 'weixin'] as const;

export const BUILTIN_CHANNELS = {
  telegram: 'Telegram',
  slack: 'Slack',
  discord: 'Discord',
  lark: 'Lark',
  dingtalk: 'DingTalk',
  weixin: 'WeChat',
  wecom: 'WeCom',
};

export type BuiltinChannelId = keyof typeof BUILTIN_CHANNELS;
export type LivePlatform = (typeof LIVE_PLATFORMS)[number];

interface PlatformTexts {
  missingCredentials: string;
  enabled: string;
  disabled: string;
  assistantHint: string;
  modelHint: string;
  steps: string[];
}

const SHARED = 'settings.assistant';

/** The locale keys that differ from one platform to the next. */
export const PLATFORM_TEXTS: Record<LivePlatform, PlatformTexts> = {
  telegram: {
    missingCredentials: `${SHARED}.tokenRequired`,
    enabled: `${SHARED}.pluginEnabled`,
    disabled: `${SHARED}.pluginDisabled`,
    assistantHint: `${SHARED}.agentDescTelegram`,
    modelHint: `${SHARED}.defaultModelDesc`,
    steps: listSteps(`${SHARED}.step`),
  },
  slack: sharedTexts('slack', 'slackTokensRequired'),
  discord: sharedTexts('discord', 'tokenRequired'),
  lark: ownTexts('lark', 'credentialsRequired'),
  dingtalk: ownTexts('dingtalk', 'credentialsRequired'),
  weixin: ownTexts('weixin', 'loginRequired', 3),
};

function sharedTexts(id: LivePlatform, missing: string): PlatformTexts {
  return {
    missingCredentials: `${SHARED}.${missing}`,
    enabled: `${SHARED}.${id}PluginEnabled`,
    disabled: `${SHARED}.${id}PluginDisabled`,
    assistantHint: `${SHARED}.agentDesc${BUILTIN_CHANNELS[id]}`,
    modelHint: `${SHARED}.defaultModelDesc${BUILTIN_CHANNELS[id]}`,
    steps: listSteps(`${SHARED}.${id}Step`),
  };
}

function ownTexts(id: LivePlatform, missing: string, stepCount?: number): PlatformTexts {
  return {
    missingCredentials: `settings.${id}.${missing}`,
    enabled: `settings.${id}.pluginEnabled`,
    disabled: `settings.${id}.pluginDisabled`,
    assistantHint: `settings.${id}.agentDesc`,
    modelHint: `settings.${id}.defaultModelDesc`,
    steps: listSteps(`settings.${id}.step`, stepCount),
  };
}

function listSteps(prefix: string, count = 4): string[] {
  return Array.from({ length: count }, (_, index) => `${prefix}${index + 1}`);
}
