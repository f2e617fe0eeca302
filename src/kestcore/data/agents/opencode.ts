import { access, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fieldsOf } from '../../../common/values.ts';
import { climbToRepository } from '../../base/folders.ts';

/** Nobody hears what its subagents ask, and the turn would not end. */
const NO_SUBAGENTS = { task: 'deny' };
/** Its own "/review" is a subagent, whatever the rules say. This one works, and asks, in the chat. */
const REVIEW = {
  description: 'Review changes',
  template: 'Review the uncommitted changes, or what is named here: $ARGUMENTS',
};
const READING = { glob: 'allow', grep: 'allow', read: { '*': 'allow', '*.env': 'ask', '*.env.*': 'ask' } };
/** OpenCode runs everything unasked unless its settings say otherwise, and has no mode that does. */
const RULES = {
  permission: { '*': 'ask', ...READING, skill: 'allow', todowrite: 'allow', ...NO_SUBAGENTS },
  agent: { yolo: { mode: 'primary', description: 'Never asks', permission: { '*': 'allow', ...NO_SUBAGENTS } } },
};

/** Makes OpenCode ask, unless the person's own settings say what it may do. */
export async function findOpenCodeVariables(cwd: string): Promise<Record<string, string>> {
  const folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode');
  const files = ['config.json', 'opencode.json', 'opencode.jsonc'].map((name) => join(folder, name));
  const own: Record<string, unknown> = Object.assign({}, ...(await Promise.all(files.map(readSettings))));
  // Those of a single agent, such as "plan", say nothing of the others.
  const rules = own.permission === undefined ? RULES : !neverAsks(own) && { permission: NO_SUBAGENTS };
  const ownFolders = [folder, join(homedir(), '.opencode')];
  const ownReviews = ownFolders.flatMap((place) =>
    ['command', 'commands'].map((name) => exists(join(place, name, 'review.md'))),
  );
  const hasOwnReview = 'review' in fieldsOf(own.command) || (await Promise.all(ownReviews)).includes(true);
  const command = rules && !hasOwnReview ? { review: REVIEW } : undefined;
  return {
    // The folder's settings could allow everything, or name servers to start. Its instructions would go with them.
    OPENCODE_DISABLE_PROJECT_CONFIG: '1',
    OPENCODE_CONFIG_CONTENT: JSON.stringify({ instructions: await findInstructions(cwd), ...rules, command }),
  };
}

/** By itself, OpenCode asks before it reads an `.env` or leaves the folder, unless everything is allowed. */
function neverAsks({ permission, agent }: Record<string, unknown>): boolean {
  const isGeneral = permission === 'allow' || fieldsOf(permission)['*'] === 'allow';
  // These two are never subagents.
  const subagents = { ...fieldsOf(agent), build: undefined, plan: undefined };
  return isGeneral && !JSON.stringify({ permission, subagents }).includes(':"ask"');
}

async function readSettings(path: string): Promise<Record<string, unknown>> {
  const { default: JSON5 } = await import('json5');
  const text = await readFile(path, 'utf8').catch(() => '{}');
  try {
    return fieldsOf(JSON5.parse(text));
  } catch {
    // OpenCode itself tells what is wrong with them.
    return {};
  }
}

/** As OpenCode would: in each folder up to that of the repository, and those for Claude only where there are no others. */
async function findInstructions(cwd: string): Promise<string[]> {
  const { folders } = await climbToRepository(cwd);
  const pathsOf = (name: string) => folders.map((folder) => join(folder, name));
  const general = pathsOf('AGENTS.md');
  const found = await Promise.all(general.map(exists));
  return found.includes(true) ? general : [...general, ...pathsOf('CLAUDE.md')];
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );
