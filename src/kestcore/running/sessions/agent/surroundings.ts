import { mkdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorMessage, hasErrorCode } from '../../../../common/values.ts';
import { agentFailure } from '../../../base/acp/service.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import type { LaunchResult } from '../../../data/agents/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { judgeFolder } from './folder-trust.ts';

/** What an agent is started with and in. Throws when the conversation's folder is missing. */
export async function noteSurroundings(
  { agents, conversations, standIns, store }: Pick<SessionContext, 'agents' | 'conversations' | 'standIns' | 'store'>,
  { conversation, launch, workspace }: LaunchableConversation,
) {
  if (conversation.extra.is_temporary_workspace) {
    // The folder is ours, and who has tidied it away cannot be asked to bring it back. What prevents that shows below.
    await mkdir(workspace, { recursive: true }).catch(() => {});
  }
  const folder = await findFolder(workspace);
  if (!folder) throw unavailable(workspace, `The folder ${workspace} is not available`);
  const launched = agents.launchOf(launch.agentId);
  const program = await findProgram(launched);
  const { trust, asksInTerminal, isFetched } = agents.traitsOf(launch.agentId);
  /** Changes when the user trusts another folder. */
  const findTrust = () => (trust ? findFile(join(homedir(), trust.file)) : undefined);
  const trusted = await findTrust();
  const env = { ...process.env, ...(launched.kind === 'ready' && launched.launch.env) };
  const { project_id = '', extra } = conversation;
  const ownProjectId = extra.is_temporary_workspace ? project_id : undefined;
  const findFirstUse = () => store.findFirstUse(project_id, launch.agentId);
  const judge = () => judgeFolder(asksInTerminal, { path: workspace, ownProjectId, findFirstUse, standIns, env });
  const verdict = await judge();
  if (verdict.mustWait) {
    // A bot and a scheduled task pass on these words alone.
    const message = `The folder ${workspace} is not trusted, and names commands that the agent would run at once`;
    throw agentFailure('USER_AGENT_FOLDER_UNTRUSTED', message);
  }

  /**
   * An agent keeps the command and variables (such as a key) that it was started with, also when its program is
   * updated. It works on in its folder when that is moved, whatever stands in its place.
   */
  async function haveChanged(mayUpdate: () => Promise<boolean>): Promise<boolean> {
    // An agent that was deleted and added again, as with another key, has another id.
    const current = agents.launchOf(conversations.getLaunchable(conversation.id).launch.agentId);
    if (current.kind === 'ready') {
      if (!isDeepStrictEqual(current, launched)) return true;
      if ((await mayUpdate()) && (await findProgram(current)) !== program) return true;
    }
    if ((await findTrust()) !== trusted || (await findFolder(workspace)) !== folder) return true;
    return (await judge()).isTrusted !== verdict.isTrusted;
  }

  const startFolder = isFetched && !verdict.isTrusted ? homedir() : workspace;
  return { folder: verdict, startFolder, haveChanged };
}

/** What tells the folder from another one that takes its path later. */
async function findFolder(path: string): Promise<string | undefined> {
  // Whatever keeps us from the folder, the user has to look at the same path.
  const found = await askDrive(path, () => stat(path, { bigint: true })).catch((error: unknown) => {
    // The folder may be the same as ever, so a running agent is kept for when the drive is back.
    if (hasErrorCode(error, 'ETIMEDOUT')) throw unavailable(path, errorMessage(error));
    return undefined;
  });
  return found?.isDirectory() ? `${found.dev}:${found.ino}` : undefined;
}

function unavailable(workspacePath: string, message: string) {
  return agentFailure('WORKSPACE_PATH_RUNTIME_UNAVAILABLE', message, { workspacePath });
}

/** What tells an agent's program from the version that takes its place. */
async function findProgram(launch: LaunchResult): Promise<string | undefined> {
  return launch.kind === 'ready' ? findFile(launch.launch.command) : undefined;
}

async function findFile(path: string): Promise<string | undefined> {
  // A program's date alone does not tell: some package managers give the files of all versions the same.
  const found = await stat(path, { bigint: true }).catch(() => undefined);
  return found && `${found.dev}:${found.ino}:${found.size}:${found.mtimeNs}`;
}
