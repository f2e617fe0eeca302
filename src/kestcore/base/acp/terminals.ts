import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import type { CreateTerminalRequest, TerminalExitStatus } from '@agentclientprotocol/sdk/unstable';
import type { AcpTerminalOutputContent } from '../../../common/records/tool-call.ts';
import { awaitFolder } from '../ask-drive.ts';
import { allowTime } from '../waiting.ts';
import { type ProcessGroup, startProcessGroup } from './process-group.ts';

const MAX_OUTPUT_BYTES = 256 * 1024;
// Every report carries all output so far, so they must be rare.
const REPORT_INTERVAL_MS = 150;
// A command's background children can hold its pipes open for ever.
const DRAIN_LIMIT_MS = 500;
const FLOOD_CHARACTERS_PER_MS = 8_000;

export type TerminalWatcher = (state: AcpTerminalOutputContent) => void;

export type Terminals = ReturnType<typeof createTerminals>;

/** The commands that one session runs through us. `onStart` gives the watcher of each new one. */
export function createTerminals(workspace: string, onStart: (group: ProcessGroup) => TerminalWatcher) {
  const terminals = new Map<string, ReturnType<typeof watchTerminal>>();
  let killCount = 0;

  async function start(request: CreateTerminalRequest): Promise<string> {
    const { command, args = [], env = [], cwd } = request;
    const killCountBefore = killCount;
    const folder = resolve(workspace, cwd ?? '.');
    // A drive can take long to wake. What is stopped meanwhile must not run at all.
    await awaitFolder(folder);
    if (killCount !== killCountBefore) throw new Error('The command was stopped before it started');
    const group = await startProcessGroup({
      command,
      args,
      // Agents send either a program with its arguments or one whole command line.
      shell: args.length === 0,
      cwd: folder,
      env: Object.fromEntries(env.map(({ name, value }) => [name, value])),
    });
    const id = randomUUID();
    const terminal = watchTerminal(id, request, group, onStart(group));
    terminals.set(id, terminal);
    // A stop that came while the command was starting meant this one too.
    if (killCount !== killCountBefore) await terminal.kill();
    return id;
  }

  async function release(id: string): Promise<void> {
    await terminals.get(id)?.kill();
    terminals.delete(id);
  }

  async function killAll(): Promise<void> {
    killCount += 1;
    await Promise.all(terminals.values().map((terminal) => terminal.kill()));
  }

  const areRunning = () => terminals.values().some((terminal) => terminal.isRunning());

  return { start, release, killAll, areRunning, find: (id: string) => terminals.get(id) };
}

function watchTerminal(id: string, request: CreateTerminalRequest, group: ProcessGroup, watcher: TerminalWatcher) {
  const limitBytes = Math.min(request.outputByteLimit ?? MAX_OUTPUT_BYTES, MAX_OUTPUT_BYTES);
  let bytes = Buffer.alloc(0);
  let truncated = false;
  let exitStatus: TerminalExitStatus | undefined;
  let timer: NodeJS.Timeout | undefined;

  async function drain(output: Readable): Promise<void> {
    for await (const text of output.setEncoding('utf8')) {
      take(text);
      // A command that prints without end must not keep the thread to itself.
      if (truncated) await delay(text.length / FLOOD_CHARACTERS_PER_MS);
    }
  }

  function take(text: string): void {
    if (exitStatus) return;
    const all = Buffer.concat([bytes, Buffer.from(text)]);
    let start = Math.max(all.length - limitBytes, 0);
    while (isInsideCharacter(all[start])) start += 1;
    truncated ||= start > 0;
    bytes = all.subarray(start);
    timer ??= setTimeout(report, REPORT_INTERVAL_MS);
  }

  function report(): void {
    clearTimeout(timer);
    timer = undefined;
    watcher({
      terminal_id: id,
      command: [request.command, ...(request.args ?? [])].join(' '),
      output: bytes.toString(),
      truncated,
      exit_status: exitStatus && { exit_code: exitStatus.exitCode, signaled: Boolean(exitStatus.signal) },
    });
  }

  group.stdin.end();
  const drained = Promise.allSettled([drain(group.stdout), drain(group.stderr)]);
  const ended = group.exited.then(async ({ code, signal }) => {
    await allowTime(drained, DRAIN_LIMIT_MS);
    exitStatus = { exitCode: code, signal };
    report();
    return exitStatus;
  });
  report();

  async function kill(): Promise<void> {
    await group.stop();
    await ended;
  }

  return {
    ended,
    kill,
    isRunning: () => !exitStatus,
    read: () => ({ output: bytes.toString(), truncated, exitStatus }),
  };
}

function isInsideCharacter(utf8Byte: number | undefined): boolean {
  return utf8Byte !== undefined && (utf8Byte & 0b1100_0000) === 0b1000_0000;
}
