import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { PermissionOption } from '@agentclientprotocol/sdk/unstable';
import type { PermissionChoice } from '../../../base/acp/kestrix-contract.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import type { Reach } from '../tools/tool.ts';
import { grantsToRun } from './command-grants.ts';
import type { Entry } from './journal.ts';
import { modeOf } from './options.ts';

const READ = 'read:';
/** Before the path of a folder whose files may be listed, but not read. */
const NAMES = `${READ}names:`;
const ALWAYS = 'messages.confirmation.yesAllowAlways';
const ALWAYS_WRITE = 'codex.permissions.file_write.allow_always_desc';

/** An answer that the user can give, with what it allows for the rest of the conversation. */
export type Choice = PermissionOption & { optionId: PermissionChoice; grants: string[] };

export async function needsPermission(reach: Reach, entries: readonly Entry[]): Promise<boolean> {
  if (modeOf(entries) === 'yolo' || (reach.type === 'read' && reach.isInWorkspace)) return false;
  const choices = await lastingChoices(reach);
  const isEditInWorkspace = reach.type === 'edit' && reach.isInWorkspace;
  if (isEditInWorkspace && choices.length > 0 && modeOf(entries) === 'auto_edit') return false;
  const granted = readGrants(entries);
  const isGranted = (grant: string) => granted.has(grant) || granted.has(grant.replace(NAMES, READ));
  return !choices.some(({ grants }) => grants.every(isGranted));
}

/** Whoever goes back to the mode that asks wants to be asked, also about what was once allowed for good. */
function readGrants(entries: readonly Entry[]): ReadonlySet<string> {
  let granted: string[] = [];
  let mode = modeOf([]);
  for (const entry of entries) {
    if (entry.type === 'grant') granted.push(entry.grant);
    if (entry.type !== 'mode') continue;
    if (entry.mode === 'default' && mode !== 'default') granted = granted.filter((grant) => grant.startsWith(READ));
    mode = entry.mode;
  }
  return new Set(granted);
}

export async function choicesFor(reach: Reach): Promise<Choice[]> {
  return [
    { optionId: 'proceed_once', kind: 'allow_once', name: 'messages.confirmation.yesAllowOnce', grants: [] },
    ...(await lastingChoices(reach)),
    { optionId: 'cancel', kind: 'reject_once', name: 'mcp.reject', grants: [] },
  ];
}

export function grantToRead(path: string): string {
  return READ + path;
}

/** The lasting choices that are offered: none for an edit that is as good as a command. */
async function lastingChoices(reach: Reach): Promise<Choice[]> {
  const kind = 'allow_always';
  const always = (name: string, ...grants: string[]): Choice[] => [{ optionId: 'proceed_always', kind, name, grants }];
  switch (reach.type) {
    case 'read':
      return always(ALWAYS, reach.onlyNames ? NAMES + reach.path : grantToRead(reach.path));
    case 'edit':
      // Shells, Git and the desktop start what the settings in the home folder name.
      if (reach.isHomeSetting || (await steersCommands(reach.path))) return [];
      // All files of the workspace, which a button on the card of one of them has to say.
      return reach.isInWorkspace ? always(ALWAYS_WRITE, 'edit') : always(ALWAYS, `edit:${reach.path}`);
    case 'command':
      return always(ALWAYS, ...(await grantsToRun(reach.command, reach.workspace)));
    case 'mcp': {
      const common = { kind, _meta: { params: { toolName: reach.tool, serverName: reach.server } } } as const;
      const server = `mcp:${JSON.stringify(reach.server)}`;
      const name = 'messages.confirmation.yesAlwaysAllow';
      return [
        { ...common, optionId: 'proceed_always_tool', name: `${name}Tool`, grants: [`${server}:${reach.tool}`] },
        { ...common, optionId: 'proceed_always_server', name: `${name}Server`, grants: [server] },
      ];
    }
  }
}

/**
 * Git and Mercurial run what their configuration and hooks name, so an edit there is as good as a command. Git takes any
 * folder for a repository that has a file "HEAD" and a few others, which may be written later.
 */
async function steersCommands(path: string): Promise<boolean> {
  // Windows and macOS ignore case, and Windows also dots and blanks at the end of a name.
  if (/[\\/](\.(git|hg)[. ]*([\\/]|$)|HEAD[. ]*$)/i.test(path)) return true;
  for (let file = path, folder = dirname(path); folder !== file; file = folder, folder = dirname(folder)) {
    const head = join(folder, 'HEAD');
    const found = await askDrive(head, () => stat(head)).catch(() => undefined);
    if (found?.isFile()) return true;
  }
  return false;
}
