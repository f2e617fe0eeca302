import { access, readFile, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import type { Implementation } from '@agentclientprotocol/sdk/unstable';
import { fieldsOf, parseJson } from '../../../../common/values.ts';
import { isNewerVersion } from '../../../../common/versions.ts';
import type { AgentTraits } from '../../../base/acp/service.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import { climbToRepository, isInside } from '../../../base/folders.ts';
import type { Folder, StandIns } from './claude-stand-ins.ts';

/** The last version of Claude's adapter that knows no stand-ins. */
const LAST_WITHOUT_STAND_INS = '0.79.0';

type Asker = NonNullable<AgentTraits['asksInTerminal']>;

/** Belongs into every request that opens a session, takes one up or copies one. */
export interface SessionFolder {
  cwd: string;
  _meta?: { claudeCode: { options: object } };
}

export interface FolderVerdict {
  isTrusted: boolean;
  /** Something lies there that would count if the person trusted the folder. */
  leavesOut: boolean;
  /** The agent can't be told to leave that out, and so is not to start. */
  mustWait: boolean;
  /** Says how the agent, of which this program answers, is to open its sessions. */
  open(program?: Implementation | null): Promise<SessionFolder>;
}

interface Places {
  /** The folder itself and those above it, up to its repository's root. */
  folders: string[];
  /** The repository's, and in a further working tree that of the first one. None outside of repositories. */
  roots: string[];
}

interface Opening {
  cwd: string;
  isTrusted: boolean;
  program: Implementation | null | undefined;
  standIns: StandIns;
  folder: Folder;
}

interface Habits {
  /** What it takes from these folders, and partly runs. */
  taken: string[];
  /** How it finds out whether it may. */
  isTrusted(places: Places, env: NodeJS.ProcessEnv): Promise<boolean>;
  /** Opens a session that leaves it out where the person has not trusted the folder. Not every agent can. */
  open?(opening: Opening): SessionFolder | Promise<SessionFolder>;
}

const HABITS: Record<Asker, Habits> = {
  claude: {
    taken: ['.claude', '.mcp.json', 'CLAUDE.md', 'CLAUDE.local.md'],
    isTrusted: isTrustedByClaude,
    open: openClaude,
  },
  codex: {
    taken: ['.codex'],
    isTrusted: isTrustedByCodex,
    // The adapter declares each folder trusted, by the letters of its path. Codex itself reads past the dot, and so
    // goes by what the person has told it.
    open: ({ cwd }) => ({ cwd: `${cwd}${sep}.` }),
  },
  copilot: { taken: ['.github/hooks'], isTrusted: isTrustedByCopilot },
};

/**
 * How an agent is to open its sessions, so that it runs nothing in a folder that the person does not trust. In a
 * terminal it asks them, and notes the answer. Through the protocol it would begin without a question.
 */
export async function judgeFolder(
  asker: Asker | undefined,
  { standIns, env, ...folder }: Folder & { standIns: StandIns; env: NodeJS.ProcessEnv },
): Promise<FolderVerdict> {
  const cwd = folder.path;
  const openPlainly = async () => ({ cwd });
  if (!asker) return { isTrusted: true, leavesOut: false, mustWait: false, open: openPlainly };
  const places = await askDrive(cwd, () => findPlaces(cwd));
  const { taken, isTrusted: judge, open } = HABITS[asker];
  const isTrusted = await judge(places, env);
  // A folder of ours holds what its agent has put there. Where that can be left out, nobody needs to hear of it.
  const isQuiet = folder.ownProjectId !== undefined && open !== undefined;
  const leavesOut = !isTrusted && !isQuiet && (await askDrive(cwd, () => holdAny(places.folders, taken)));
  const [path = cwd] = places.folders;
  return {
    isTrusted,
    leavesOut,
    mustWait: leavesOut && !open,
    open: async (program) => open?.({ cwd, isTrusted, program, standIns, folder: { ...folder, path } }) ?? { cwd },
  };
}

async function openClaude({ cwd, isTrusted, program, standIns, folder }: Opening): Promise<SessionFolder> {
  const toRequest = (options: object) => ({ cwd, _meta: { claudeCode: { options } } });
  if (isTrusted) {
    const permissions = await standIns.readPermissions(folder);
    return permissions ? toRequest({ settings: { permissions } }) : { cwd };
  }
  // An older adapter would take the local settings from the folder itself.
  if (!isNewerVersion(program?.version ?? '', LAST_WITHOUT_STAND_INS)) return toRequest({ settingSources: ['user'] });
  // With the project's settings come its instructions, which are still those of the folder itself.
  const settingSources = folder.ownProjectId ? ['user', 'project', 'local'] : ['user', 'local'];
  return toRequest({ settingSources, projectConfigRoot: await standIns.provide(folder) });
}

async function isTrustedByClaude({ folders, roots }: Places, env: NodeJS.ProcessEnv): Promise<boolean> {
  // Nobody else fills the home folder, and Claude asks there each time.
  if (folders[0] === (await realpath(homedir()))) return true;
  const notes = parseJson(await readText(join(env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json')));
  const projects = fieldsOf(fieldsOf(notes).projects);
  return [...folders, ...roots].some(
    (folder) => fieldsOf(projects[folder.replaceAll(sep, '/')]).hasTrustDialogAccepted === true,
  );
}

/** Codex judges for itself. This is for telling the person. */
async function isTrustedByCodex({ folders, roots }: Places, env: NodeJS.ProcessEnv): Promise<boolean> {
  const { readCodexSettings } = await import('../../../data/mcp/agent-configs.ts');
  const projects = fieldsOf((await readCodexSettings(env)).projects);
  return [...folders.slice(0, 1), ...roots].some((folder) => fieldsOf(projects[folder]).trust_level === 'trusted');
}

async function isTrustedByCopilot({ folders: [folder = ''] }: Places, env: NodeJS.ProcessEnv): Promise<boolean> {
  const notes = await readText(join(env.COPILOT_HOME || join(homedir(), '.copilot'), 'config.json'));
  const { trustedFolders } = fieldsOf(parseJson(notes.replace(/^\s*\/\/.*/gm, '')));
  return Array.isArray(trustedFolders) && trustedFolders.some((trusted) => isInside(String(trusted), folder));
}

async function findPlaces(workspace: string): Promise<Places> {
  const { folders, git } = await climbToRepository(await realpath(workspace));
  const root = folders.at(-1);
  if (!root || !git) return { folders, roots: [] };
  return { folders, roots: [root, ...(git.isFile() ? await findFirstTree(root) : [])] };
}

/** A further working tree names its repository. Anybody could write that, so the repository has to name the tree, too. */
async function findFirstTree(tree: string): Promise<string[]> {
  const link = join(tree, '.git');
  const entry = /^gitdir: (.+\/\.git\/worktrees\/[^/\n]+)$/m.exec(await readText(link))?.[1];
  if (!entry) return [];
  const folder = resolve(tree, entry);
  const named = await readText(join(folder, 'gitdir'));
  return resolve(folder, named.trim()) === link ? [resolve(folder, '../../..')] : [];
}

/** In the home folder they are the person's own. */
export async function holdAny(folders: string[], names: string[]): Promise<boolean> {
  const home = await realpath(homedir());
  const paths = folders
    .filter((folder) => folder !== home)
    .flatMap((folder) => names.map((name) => join(folder, name)));
  const found = await Promise.allSettled(paths.map((path) => access(path)));
  return found.some(({ status }) => status === 'fulfilled');
}

/** Empty for a file that is missing, as before the agent's first start. */
function readText(path: string): Promise<string> {
  return readFile(path, 'utf8').catch(() => '');
}
