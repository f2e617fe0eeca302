import type { AnyMessage, ClientContext, InitializeResponse } from '@agentclientprotocol/sdk/unstable';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { awaitFolder } from '../ask-drive.ts';
import { withoutSecrets } from '../secrets/service.ts';
import { allowTime, untilAborted, withinTime } from '../waiting.ts';
import type { AgentLaunch } from './agent.ts';
import { clientCapabilitiesFor, createClientSide, type SessionClient } from './client.ts';
import { type AgentFailure, agentFailure } from './failure.ts';
import { type ProcessGroup, startProcessGroup } from './process-group.ts';
import { readMessages } from './read-messages.ts';
import type { SignIn } from './sign-in.ts';

// Generous, because a first start may download the agent, and a session waits for its MCP servers.
const START_LIMIT_MS = 90_000;
const EXIT_LIMIT_MS = 500;
// Longer than the reader ever pauses, so that an agent's last words are not lost.
const DRAIN_LIMIT_MS = 3_000;
const ERROR_TAIL_LENGTH = 2_000;

export interface AgentConnection {
  agent: ClientContext;
  handshake: InitializeResponse;
  /** The keys that the user has given it, such as "openai-api-key". */
  keys: readonly string[];
  /** Fires when the agent is gone. Its reason, and that of every open request, is an `AgentFailure`. */
  lost: AbortSignal;
  attach(sessionId: string, client: SessionClient): () => void;
  watchSignIn: SignIn['watch'];
  /** Takes the values of its variables, such as a key, out of what it says. */
  redact(text: string): string;
  /** Call it when the agent announces a command: what it has started earlier belongs to itself. */
  noteCommand(): void;
  /** Begins a task. The function it gives ends all that the agent has started for it. */
  markChildren(): Promise<() => Promise<void>>;
  /** Whether it has left a command running in the background. */
  isWorking(): Promise<boolean>;
  stop(): Promise<void>;
}

export interface ConnectOptions {
  cwd: string;
  /** Gives up the start. */
  signal: AbortSignal;
  onSpawn?(group: ProcessGroup): void;
}

/** Starts an agent's process and shakes hands with it. */
export async function connectAgent(launch: AgentLaunch, options: ConnectOptions): Promise<AgentConnection> {
  const library = await import('@agentclientprotocol/sdk/unstable');
  const group = await spawnAgent(launch, options.cwd);
  options.onSpawn?.(group);
  // What an agent says of its failures is shown and stored.
  const redact = (text: string) => withoutSecrets(text, Object.values(launch.env));
  const readErrorTail = keepErrorTail(group, redact);
  const errorsRead = new Promise((resolve) => group.stderr.once('close', resolve));
  let hasShakenHands = false;

  async function explainEnd(): Promise<AgentFailure> {
    // An agent closes its output a moment before it exits, and we want to tell its own exit code.
    await allowTime(group.exited, EXIT_LIMIT_MS);
    await group.stop();
    const { code, signal } = await group.exited;
    // When other children end at the same moment, an exit is told before its last words are read.
    await allowTime(errorsRead, EXIT_LIMIT_MS);
    return agentFailure(
      hasShakenHands ? 'USER_AGENT_DISCONNECTED' : 'USER_AGENT_STARTUP_FAILED',
      `The agent's process ended ${signal ? `by ${signal}` : `with exit code ${code}`}`,
      { detail: readErrorTail() },
    );
  }

  async function* incoming(): AsyncGenerator<AnyMessage> {
    for await (const message of readMessages(group.stdout)) {
      if ('error' in message) {
        message.error = JSON.parse(JSON.stringify(message.error), (_, value) =>
          typeof value === 'string' ? redact(value) : value,
        );
      }
      group.noteActivity();
      yield message;
    }
    throw await explainEnd();
  }

  const { app, attach, watchSignIn } = createClientSide(library);
  const connection = app.connect({
    readable: toStream(incoming()),
    writable: new WritableStream({ write: (message) => void group.stdin.write(`${JSON.stringify(message)}\n`) }),
  });
  void connection.closed.then(group.stop);
  // What the agent started may hold its output open after it is gone.
  void group.exited.then(async () => {
    await group.stop();
    await allowTime(connection.closed, DRAIN_LIMIT_MS);
    connection.close(await explainEnd());
  });

  function stop(): Promise<void> {
    connection.close(agentFailure('USER_AGENT_DISCONNECTED', 'The agent was stopped'));
    group.stdin.end();
    return group.stop();
  }

  try {
    const answer = connection.agent.request('initialize', {
      protocolVersion: library.PROTOCOL_VERSION,
      clientCapabilities: clientCapabilitiesFor(launch.traits),
    });
    const handshake = await duringStart(answer, options.signal);
    if (handshake.protocolVersion !== library.PROTOCOL_VERSION) {
      throw agentFailure('USER_AGENT_PROTOCOL_MISMATCH', `The agent speaks version ${handshake.protocolVersion}`);
    }
    hasShakenHands = true;
    return {
      agent: connection.agent,
      handshake,
      keys: Object.keys(launch.env).flatMap((name) =>
        /_API_KEY$/.test(name) ? name.toLowerCase().replaceAll('_', '-') : [],
      ),
      lost: connection.signal,
      attach,
      watchSignIn,
      redact,
      noteCommand: group.noteCommand,
      markChildren: group.markChildren,
      isWorking: group.isWorking,
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** Waits for one step of a start, but not for ever. */
export function duringStart<Result>(step: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return withinTime(untilAborted(step, signal), START_LIMIT_MS, () =>
    agentFailure('USER_AGENT_HANDSHAKE_TIMEOUT', 'The agent did not answer while starting'),
  );
}

async function spawnAgent(launch: AgentLaunch, cwd: string): Promise<ProcessGroup> {
  // Windows runs the launchers that npm installs only through its shell.
  const isBatchFile = process.platform === 'win32' && /\.(cmd|bat)$/i.test(launch.command);
  const line = isBatchFile && [launch.command, ...launch.args].map((word) => `"${word}"`).join(' ');
  try {
    await awaitFolder(cwd);
    const env = { ...launch.traits?.variables, ...(await launch.traits?.findVariables?.(cwd)), ...launch.env };
    return await startProcessGroup({ ...launch, env, cwd, ...(line && { command: line, args: [], shell: true }) });
  } catch (error) {
    throw agentFailure(findStartFault(error), `${launch.command} could not be started`, {
      detail: errorMessage(error),
    });
  }
}

function findStartFault(error: unknown) {
  if (hasErrorCode(error, 'ENOENT')) return 'USER_AGENT_COMMAND_NOT_FOUND';
  return hasErrorCode(error, 'EMFILE', 'ENFILE') ? 'KESTUI_TOO_MANY_FILES' : 'USER_AGENT_STARTUP_FAILED';
}

function keepErrorTail({ stderr }: ProcessGroup, redact: (text: string) => string): () => string | undefined {
  let tail = '';
  stderr.setEncoding('utf8').on('data', (text: string) => {
    tail = redact(tail + text).slice(-ERROR_TAIL_LENGTH);
  });
  return () => tail.trim() || undefined;
}

/** `ReadableStream.from`, which the types of the DOM lack; tests that import this file are compiled with those. */
function toStream<Item>(items: AsyncGenerator<Item, void>): ReadableStream<Item> {
  return new ReadableStream(
    {
      async pull(controller) {
        const next = await items.next();
        if (next.done) controller.close();
        else controller.enqueue(next.value);
      },
      cancel: async () => void (await items.return()),
    },
    { highWaterMark: 0 },
  );
}
