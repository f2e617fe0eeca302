import { rezuAccount } from './account.ts';
import { acpConversation, openclawConversation, remoteAgent } from './agents.ts';
import { application } from './application.ts';
import { assistants } from './assistants.ts';
import { channel } from './channel.ts';
import { conversation } from './conversation.ts';
import { cron } from './cron.ts';
import { deepLink, dialog, notification, registerWebShowOpenHandler, theme, windowControls } from './desktop.ts';
import { document, excelPreview, fileStream, pptPreview, preview, wordPreview } from './documents.ts';
import { extensions, hub } from './extensions.ts';
import { files, shell } from './files.ts';
import { database, sessionMention, sessionMessage } from './history.ts';
import { mcpService } from './mcp.ts';
import { canvasEngine, mediaStudio } from './media.ts';
import { memory } from './memory.ts';
import { bedrock, google, googleAuth, mode } from './models.ts';
import { project } from './project.ts';
import { sidebar } from './sidebar.ts';
import { skillMarket, skills } from './skills.ts';
import { auth, realtime, runtime, systemSettings, task } from './system.ts';
import { team } from './team.ts';
import { autoUpdate, update } from './updates.ts';
import { webui } from './webui.ts';

/**
 * Every call and event of the backend and the host. A call is made with `invoke`, an event is heard with `on`,
 * and the host answers its own calls with `provider`.
 */
export const ipcBridge = Object.freeze({
  acpConversation,
  application,
  assistants,
  auth,
  autoUpdate,
  bedrock,
  canvasEngine,
  channel,
  conversation,
  cron,
  database,
  deepLink,
  dialog,
  document,
  excelPreview,
  extensions,
  fileStream,
  fs: { ...files, ...skills },
  google,
  googleAuth,
  hub,
  mcpService,
  mediaStudio,
  memory,
  mode,
  notification,
  openclawConversation,
  pptPreview,
  preview,
  project,
  realtime,
  registerWebShowOpenHandler,
  remoteAgent,
  rezuAccount,
  runtime,
  sessionMention,
  sessionMessage,
  shell,
  sidebar,
  skillMarket,
  systemSettings,
  task,
  team,
  theme,
  update,
  webui,
  windowControls,
  wordPreview,
});
