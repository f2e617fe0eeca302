import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { allowTime } from '../waiting.ts';
import type { AgentLaunch, AgentReport } from './agent.ts';
import { capabilitiesOf, closeSession, openSession, toSlashCommands } from './capabilities.ts';
import { type AgentConnection, connectAgent, duringStart } from './connection.ts';
import { describeFailure, sayAll } from './failure.ts';
import { createSessionOptions } from './options.ts';
import { SIGNED_OUT } from './sign-in.ts';

// Agents announce their commands a moment after the session has opened, or never.
const COMMANDS_LIMIT_MS = 300;
// An agent that cannot find out whether it is signed in stays silent.
const SIGN_IN_LIMIT_MS = 5_000;

export type ProbeResult = { kind: 'online'; report: AgentReport } | { kind: 'failed'; code?: string; message: string };

/** Starts an agent, opens a session in an empty folder, notes what it offers and ends it again. */
export async function probeAgent(launch: AgentLaunch, signal = new AbortController().signal): Promise<ProbeResult> {
  await using cleanUp = new AsyncDisposableStack();
  const cwd = await mkdtemp(join(tmpdir(), 'kestcore-probe-'));
  cleanUp.defer(() => rm(cwd, { recursive: true, force: true }));
  try {
    const connection = await connectAgent(launch, { cwd, signal });
    cleanUp.defer(connection.stop);
    const open = () => connection.agent.request('session/new', { cwd, mcpServers: [] });
    const opened = await duringStart(openSession(connection, open), signal);
    cleanUp.defer(() => closeSession(connection, opened.sessionId, { forget: true }));

    const report: AgentReport = {
      config_options: createSessionOptions(connection.agent, opened.sessionId, opened).list(),
      prompt_capability: capabilitiesOf(connection).prompt,
    };
    const commands = Promise.withResolvers<void>();
    connection.attach(opened.sessionId, {
      update(update) {
        if (update.sessionUpdate !== 'available_commands_update') return;
        report.available_commands = toSlashCommands(update.availableCommands);
        commands.resolve();
      },
      requestPermission: async () => ({ outcome: { outcome: 'cancelled' } }),
      elicit: async () => ({ action: 'cancel' }),
    });
    await allowTime(commands.promise, COMMANDS_LIMIT_MS);
    return (await isSignedOut(connection)) ? { kind: 'failed', ...SIGNED_OUT } : { kind: 'online', report };
  } catch (error) {
    signal.throwIfAborted();
    const failure = describeFailure(error);
    return { kind: 'failed', code: failure.code, message: sayAll(failure) };
  }
}

async function isSignedOut(connection: AgentConnection): Promise<boolean> {
  if (!capabilitiesOf(connection).tellsSignIn) return false;
  let answer = false;
  const told = Promise.withResolvers<void>();
  connection.watchSignIn((isSignedIn) => {
    answer = !isSignedIn;
    told.resolve();
  });
  await allowTime(told.promise, SIGN_IN_LIMIT_MS);
  return answer;
}
