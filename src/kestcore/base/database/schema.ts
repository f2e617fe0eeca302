import { settingsStep } from './steps/001-settings.ts';
import { authStep } from './steps/002-auth.ts';
import { providersStep } from './steps/003-providers.ts';
import { agentsStep } from './steps/004-agents.ts';
import { assistantsStep } from './steps/005-assistants.ts';
import { conversationsStep } from './steps/006-conversations.ts';
import { sessionsStep } from './steps/007-sessions.ts';
import { toolsStep } from './steps/008-tools.ts';
import { folderNamesStep } from './steps/009-folder-names.ts';
import { memoryStep } from './steps/010-memory.ts';
import { schedulesStep } from './steps/011-schedules.ts';
import { loginsStep } from './steps/012-logins.ts';
import { teamsStep } from './steps/013-teams.ts';
import { skillsStep } from './steps/014-skills.ts';
import { peersStep } from './steps/015-peers.ts';
import { channelsStep } from './steps/016-channels.ts';
import { legacyImportStep } from './steps/017-legacy-import.ts';
import { unfinishedForksStep } from './steps/018-unfinished-forks.ts';
import { checkpointsStep } from './steps/019-checkpoints.ts';
import { lettersStep } from './steps/020-letters.ts';
import { forkPointsStep } from './steps/021-fork-points.ts';

/** The schema version is the number of steps applied. A released step never changes: add one at the end. */
export const SCHEMA_STEPS: readonly string[] = [
  settingsStep,
  authStep,
  providersStep,
  agentsStep,
  assistantsStep,
  conversationsStep,
  sessionsStep,
  toolsStep,
  folderNamesStep,
  memoryStep,
  schedulesStep,
  loginsStep,
  teamsStep,
  skillsStep,
  peersStep,
  channelsStep,
  legacyImportStep,
  unfinishedForksStep,
  checkpointsStep,
  lettersStep,
  forkPointsStep,
];
