import type { Platform } from './platform.ts';

interface CatalogueEntry {
  name: string;
  requiredCredentials: string[];
  /** The length of one message, in UTF-16 units. */
  maxTextLength: number;
  /** Signs such as "*", "_" and "||" don't appear as they were written, except in a code block. */
  hasMarkup?: boolean;
  /** Each client is loaded only when its platform is used. */
  load(): Promise<{ platform: Platform }>;
}

export const PLATFORM_IDS = ['telegram', 'slack', 'discord', 'lark', 'dingtalk', 'weixin'] as const;
export type PlatformId = (typeof PLATFORM_IDS)[number];

export const CATALOGUE: Record<PlatformId, CatalogueEntry> = {
  telegram: {
    name: 'Telegram',
    requiredCredentials: ['token'],
    maxTextLength: 4_096,
    hasMarkup: true,
    load: () => import('./platforms/telegram.ts'),
  },
  slack: {
    name: 'Slack',
    requiredCredentials: ['token', 'app_token'],
    maxTextLength: 4_000,
    hasMarkup: true,
    load: () => import('./platforms/slack.ts'),
  },
  discord: {
    name: 'Discord',
    requiredCredentials: ['token'],
    maxTextLength: 2_000,
    hasMarkup: true,
    load: () => import('./platforms/discord.ts'),
  },
  lark: {
    name: 'Lark',
    requiredCredentials: ['app_id', 'app_secret'],
    maxTextLength: 10_000,
    load: () => import('./platforms/lark.ts'),
  },
  dingtalk: {
    name: 'DingTalk',
    requiredCredentials: ['client_id', 'client_secret'],
    maxTextLength: 4_000,
    load: () => import('./platforms/dingtalk.ts'),
  },
  weixin: {
    name: 'WeChat',
    requiredCredentials: ['account_id', 'bot_token'],
    maxTextLength: 2_000,
    load: () => import('./platforms/weixin.ts'),
  },
};
