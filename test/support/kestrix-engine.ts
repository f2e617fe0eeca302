/*
 * Runs the engine as a child process and drives it as a protocol client over its standard input
 * and output. One process serves all sessions of a test, and its notifications and permission
 * requests are sorted by session ID. Each opened session gets its own workspace and provider stub,
 * so a test scripts the model's replies on the stub and reads there what the engine sent. Stopping
 * ends the process first and the stubs after it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import {
  type ContentBlock,
  client,
  type McpServer,
  type NewSessionResponse,
  ndJsonStream,
  PROTOCOL_VERSION,
  type RequestPermissionRequest,
  type SessionNotification,
} from '@agentclientprotocol/sdk/unstable';
import {
  type ModelAccess,
  type PermissionChoice,
  promptMeta,
  sessionMeta,
} from '../../src/kestcore/base/acp/kestrix-contract.ts';
import { kestrixCommand } from '../../src/kestcore/running/kestrix/service.ts';
import {
  type ProviderStub,
  STUB_KEY,
  STUB_MODEL,
  STUB_REASONING_MODEL,
  type StubReply,
  startProviderStub,
} from './provider-stub.ts';

/** For tests that need a real agent's command line. */
export { kestrixCommand };

/** The engine as a real process, spoken to over the protocol. It keeps its sessions and their workspaces in `folder`. */
export async function startTestEngine(folder: string) {
  const { command, args } = kestrixCommand(folder);
  const child = spawn(command, args, { stdio: ['pipe', 'pipe', 'inherit'] });
  // Listens from the start, so that `stop` also returns when the engine has ended before.
  const exited = once(child, 'exit');
  // Holds the updates of all sessions in order of arrival, including those that come before the
  // answer that tells a session's ID.
  const notifications: SessionNotification[] = [];
  const deciders = new Map<string, (request: RequestPermissionRequest) => Promise<PermissionChoice>>();

  // Closing the stream along with the child's output lets the connection notice that the engine is
  // gone.
  const output = new ReadableStream<Uint8Array>({
    start: (stream) => void child.stdout.on('data', (bytes) => stream.enqueue(bytes)).on('close', () => stream.close()),
  });
  // A request from a session that has no decider yet is answered with 'cancel'.
  const { agent } = client({ name: 'test' })
    .onNotification('session/update', ({ params }) => void notifications.push(params))
    .onRequest('session/request_permission', async ({ params }) => ({
      outcome: { outcome: 'selected', optionId: (await deciders.get(params.sessionId)?.(params)) ?? 'cancel' },
    }))
    .connect(ndJsonStream(Writable.toWeb(child.stdin), output));
  await agent.request('initialize', { protocolVersion: PROTOCOL_VERSION });

  const stubs: ProviderStub[] = [];

  /** A session with a workspace and a provider of its own: a new one, unless one is named to resume or fork. */
  async function open(
    options: {
      model?: string;
      protocol?: ModelAccess['protocol'];
      mcpServers?: McpServer[];
      resume?: string;
      fork?: string;
      throughTurnId?: string;
    } = {},
  ) {
    const { model: name = STUB_MODEL, protocol = 'openai-compatible' } = options;
    // Has to run before the session opens, because the model's settings carry the stub's address.
    const stub = await startProviderStub({ models: [STUB_MODEL, STUB_REASONING_MODEL, name] });
    stubs.push(stub);
    // A resumed or forked session gets a new folder too, not the one it had.
    const cwd = join(folder, `workspace-${crypto.randomUUID()}`);
    mkdirSync(cwd);
    const model: ModelAccess = {
      protocol,
      name,
      baseUrl: stub.baseUrl,
      isFullUrl: false,
      apiKeys: [STUB_KEY],
      imageInput: 'auto',
    };
    const { resume, fork, throughTurnId, mcpServers = [] } = options;
    const params = { cwd, mcpServers, _meta: sessionMeta({ model, throughTurnId }) };
    // `resume` wins over `fork`. With `{ fork: 'a' }` this gives 'session/fork' and 'a'; with
    // neither, 'session/new' and an undefined ID, which JSON leaves out.
    const [method, sessionIdToOpen] = resume
      ? ['session/resume', resume]
      : [fork ? 'session/fork' : 'session/new', fork];
    const opened = await agent.request<NewSessionResponse>(method, { ...params, sessionId: sessionIdToOpen });
    const { sessionId } = opened;
    const updates = () => notifications.filter((each) => each.sessionId === sessionId).map(({ update }) => update);

    const asked: RequestPermissionRequest[] = [];
    const session = {
      ...opened,
      cwd,
      stub,
      model,
      updates,
      asked,
      /** How the user answers permission requests. */
      decide: (): PermissionChoice | Promise<PermissionChoice> => 'proceed_once',
      // Joins the text chunks of all turns so far, not just of the latest.
      said: () =>
        updates()
          .map((each) =>
            each.sessionUpdate === 'agent_message_chunk' && each.content.type === 'text' ? each.content.text : '',
          )
          .join(''),
      /** The messages of the latest request to the provider, without the system prompt. */
      sent: () => stub.requests.at(-1)?.body.messages?.slice(1) ?? [],
      set: (configId: string, value: string) =>
        agent.request('session/set_config_option', { sessionId, configId, value }),
      // A notification gets no answer, so wait for the pending `prompt` to learn that the turn is
      // over.
      cancel: () => agent.notify('session/cancel', { sessionId }),
      prompt: (prompt: string | ContentBlock[], meta: { turnId?: string; rules?: string } = {}) =>
        agent.request('session/prompt', {
          sessionId,
          prompt: typeof prompt === 'string' ? [{ type: 'text', text: prompt }] : prompt,
          _meta: promptMeta({ model, ...meta }),
        }),
      /** Runs a turn in which the model makes these calls, and gives the results as the model gets them. */
      async call(...toolCalls: NonNullable<StubReply['toolCalls']>): Promise<string[]> {
        // The reply must be ready before the prompt makes the engine ask for it. The engine then
        // asks again with the results at the end of its messages: after two calls, the last two
        // are theirs.
        stub.reply({ toolCalls });
        await session.prompt('Go on');
        return session
          .sent()
          .slice(-toolCalls.length)
          .map(({ content }) => String(content));
      },
    };
    // Looks `decide` up at each request, so a test may replace it on the session at any time. The
    // request is recorded first and shows in `asked` even while the decision is pending.
    deciders.set(sessionId, async (request) => {
      session.asked.push(request);
      return session.decide();
    });
    return session;
  }

  // Waits for the exit before it stops the stubs, so the engine keeps its providers while it shuts
  // down.
  async function stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    child.kill(signal);
    await exited;
    for (const stub of stubs) stub.stop();
  }
  return { agent, open, stop, [Symbol.asyncDispose]: () => stop() };
}
