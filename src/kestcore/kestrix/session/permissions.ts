import type { PermissionOption } from '@agentclientprotocol/sdk/unstable';
import type { KestrixMode, PermissionChoice } from '../contract.ts';
import type { Reach } from '../tools/tool.ts';

/** An answer that the user can give, with what it allows for the rest of the conversation. */
export type Choice = PermissionOption & { optionId: PermissionChoice; grants: string[] };

// These run what follows them, so their name says nothing of what will happen.
const PREFIXES =
  /^(\.|command|do|elif|else|env|eval|exec|if|nohup|source|sudo|then|time|timeout|until|while|xargs|\w*sh)$/;

export function needsPermission(reach: Reach, mode: KestrixMode, granted: ReadonlySet<string>): boolean {
  if (mode === 'yolo') return false;
  if (reach.type === 'read' && (reach.isInWorkspace || mode === 'auto_edit' || granted.has(grantToRead(reach.path)))) {
    return false;
  }
  if (reach.type === 'edit' && reach.isInWorkspace && mode === 'auto_edit') return false;
  return !lastingChoices(reach).some(({ grants }) => grants.every((grant) => granted.has(grant)));
}

export function choicesFor(reach: Reach): Choice[] {
  return [
    { optionId: 'proceed_once', kind: 'allow_once', name: 'messages.confirmation.yesAllowOnce', grants: [] },
    ...lastingChoices(reach),
    { optionId: 'cancel', kind: 'reject_once', name: 'messages.confirmation.no', grants: [] },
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
      return always('read');
    case 'edit':
      return always(reach.isInWorkspace ? 'edit' : `edit:${reach.path}`);
    case 'command':
      return always(...grantsToRun(reach.command));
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

/** "Always" covers the programs that a command runs. A command that is not plain to read is covered only to the letter. */
function grantsToRun(command: string): string[] {
  const steps = command
    .replaceAll('2>&1', '')
    .split(/[;&|\r\n]+/)
    .filter((step) => step.trim());
  const programs = steps.map((step) => step.trim().split(/\s+/, 1).join());
  const isPlain =
    programs.length > 0 &&
    programs.every((program) => /^[\w./+-]+$/.test(program) && !PREFIXES.test(program)) &&
    !/[`$()]/.test(command) &&
    // Within quotes, comments and here-documents a separator separates nothing.
    !(steps.length > 1 && /['"\\#<]/.test(command));
  if (!isPlain) return [`command:${command}`];
  const writesFile = steps.some((step) => step.includes('>'));
  return programs.map((program) => `${writesFile ? 'program-writing' : 'program'}:${program}`);
}
