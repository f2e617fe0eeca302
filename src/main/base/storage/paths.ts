export const STORAGE_PATH = {
  config: 'kestui-config.txt',
  chat: 'kestui-chat.txt',
  chatMessage: 'kestui-chat-message.txt',
  env: '.kestui-env',
  history: 'kestui-chat-history',
  historyBackup: 'backup',
  assistants: 'assistants',
  skills: 'skills',
  cronSkills: 'cron-skills',
  legacyBuiltinSkills: 'builtin-skills',
} as const;
