import type { PermissionOption } from '@agentclientprotocol/sdk/unstable';
import type { PermissionChoice } from '../../../base/acp/kestrix-contract.ts';
import type { Reach } from '../tools/tool.ts';
import { grantsToRun } from './command-grants.ts';
import type { Entry } from './journal.ts';
import { modeOf } from './options.ts';

/** An answer that the user can give, with what it allows for the rest of the conversation. */
export type Choice = PermissionOption & { optionId: PermissionChoice; grants: string[] };

export function needsPermission(reach: Reach, entries: readonly Entry[]): boolean {
  const mode = modeOf(entries);
  const granted = new Set(entries.flatMap((entry) => (entry.type === 'grant' ? entry.grant : [])));
  if (mode === 'yolo') return false;
  if (reach.type === 'read' && reach.isInWorkspace) return false;
  if (reach.type === 'edit' && reach.isInWorkspace && mode === 'auto_edit' && !isBelowGit(reach.path)) return false;
  return !lastingChoices(reach).some(({ grants }) => grants.every((grant) => granted.has(grant)));
}

export function choicesFor(reach: Reach): Choice[] {
  return [
    { optionId: 'proceed_once', kind: 'allow_once', name: 'messages.confirmation.yesAllowOnce', grants: [] },
    ...lastingChoices(reach),
    { optionId: 'cancel', kind: 'reject_once', name: 'mcp.reject', grants: [] },
  ];
}

export function grantToRead(path: string): string {
  return `read:${path}`;
}

function lastingChoices(reach: Reach): Choice[] {
  const kind = 'allow_always';
  const always = (...grants: string[]): Choice[] => [
    { optionId: 'proceed_always', kind, name: 'messages.confirmation.yesAllowAlways', grants },
  ];
  switch (reach.type) {
    case 'read':
      return always(grantToRead(reach.path));
    case 'edit':
      return isBelowGit(reach.path) ? [] : always(reach.isInWorkspace ? 'edit' : `edit:${reach.path}`);
    case 'command':
      return always(...grantsToRun(reach.command, reach.workspace));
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

/** Git runs what its configuration and hooks name, so an edit there is as good as a command. */
function isBelowGit(path: string): boolean {
  // Windows and macOS ignore case, and Windows also dots and blanks at the end of a name.
  return /[\\/]\.git[. ]*([\\/]|$)/i.test(path);
}
