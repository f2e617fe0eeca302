import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { groupsBelow, killWindowsTree, listProcesses, signalGroups, toWindowsLine } from '../../../base/acp/service.ts';
import { awaitFolder } from '../../../base/ask-drive.ts';
import { allowTime } from '../../../base/waiting.ts';
import { createExcerpt } from './tool.ts';

const GRACE_MS = 1_000;
// What the command left running in the background may hold its output open for ever.
const DRAIN_MS = 200;

const IS_WINDOWS = process.platform === 'win32';
export const SHELL = IS_WINDOWS ? 'cmd.exe' : existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh';

// The command has its own group, so nothing would end it when this process is killed outright.
// Beside it waits a watcher: a line from us dismisses it, the mere end of our pipe makes it kill the group.
const WATCHED = `( (trap '' TERM; read -r _ <&3 || kill -KILL 0) >/dev/null 2>&1 & )
exec "$0" -c "$1" 2>&1 3<&-`;

/**
 * By default, any folder with the right files in it is a repository to Git, which runs what its configuration names.
 */
function withGitSetting(key: string, value: string): NodeJS.ProcessEnv {
  const count = Number(process.env.GIT_CONFIG_COUNT) || 0;
  return {
    ...process.env,
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: key,
    [`GIT_CONFIG_VALUE_${count}`]: value,
  };
}

export async function startCommand(command: string, cwd: string, signal: AbortSignal) {
  await awaitFolder(cwd);
  // A drive can take long to wake. What is stopped meanwhile must not run at all.
  signal.throwIfAborted();
  // Package managers keep such repositories, and call Git in them.
  const env = /\bgit\b/i.test(command) ? withGitSetting('safe.bareRepository', 'explicit') : process.env;
  const child = IS_WINDOWS
    ? spawn(toWindowsLine(command), { cwd, env, shell: true, windowsHide: true, stdio: ['ignore', 'pipe', 'pipe'] })
    : spawn('/bin/sh', ['-c', WATCHED, SHELL, command], {
        cwd,
        env,
        detached: true,
        stdio: ['ignore', 'pipe', 'ignore', 'pipe'],
      });
  const exited = new Promise<number | string | null>((resolve) => {
    child.once('exit', (code, signal) => resolve(code ?? signal));
  });
  const output = createExcerpt();
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding('utf8').on('data', output.add);
  const drained = new Promise((resolve) => child.stdout?.once('close', resolve));
  await once(child, 'spawn');

  const watcher = child.stdio[3] instanceof Writable ? child.stdio[3] : undefined;
  // A command may kill its own group, and the watcher with it.
  watcher?.on('error', () => {});

  const pid = Number(child.pid);
  const dismiss = () => void watcher?.end('\n');

  async function end(): Promise<void> {
    if (IS_WINDOWS) {
      if (child.exitCode === null) await killWindowsTree(pid);
      return;
    }
    // The watcher keeps the group alive, so its number cannot have gone to a stranger.
    const groups = groupsBelow(pid, await listProcesses());
    const endMs = performance.now() + GRACE_MS;
    signalGroups(groups, 'SIGTERM');
    await allowTime(exited, GRACE_MS);
    // What it has left in the background may be a database, which saves its data now. One process is the watcher.
    const countLeft = async () => (await listProcesses()).filter(({ groupId }) => groups.includes(groupId)).length;
    while (performance.now() < endMs && (await countLeft()) > 1) await delay(50);
    signalGroups(groups, 'SIGKILL');
    await exited;
    watcher?.destroy();
  }

  let stopped: Promise<void> | undefined;
  return {
    id: pid,
    /** The exit code, or the signal that ended it. */
    finished: exited.then((status) => allowTime(drained, DRAIN_MS).then(() => status)),
    readOutput: output.read,
    /** Ends the command and all that it started. */
    stop: () => (stopped ??= end()),
    /** For one that has ended and left nothing running. */
    dismiss,
  };
}
