/**
 * An agent for tests and benchmarks that speaks the real protocol. `scripted-conversation.ts` registers it.
 * A prompt is a list of commands joined by " ; ". A prompt that is no command is answered with "You said: …".
 *
 *   say TEXT               one chunk of text
 *   slow [COUNT] [MS]      the words "word0 ", "word1 ", …, one every MS (20 words, 50 ms)
 *   markdown [KB] [RATE]   headings, lists, code and a table; repeated to KB kilobytes, at RATE chunks a second (200)
 *   think [TEXT]           reasoning, word by word
 *   tool [KB]              a tool call that prints KB kilobytes and then "last line"
 *   diff [FILE]            a tool call that shows a change of FILE
 *   write FILE TEXT        asks for permission ("allow", "always", "reject"), then writes the file
 *   propose                asks for approval of a plan in Markdown ("auto", "ask", "stay"), and says what was chosen
 *   replay JSON            repeats what another agent sent { before, request or elicitation, after, answered }; says the answer
 *   read FILE              says what the file holds
 *   ask | secret | form    a choice and a multiple choice | a secret question | a form; says what came back
 *   plan [MS]              a plan of three steps, one done every MS (50)
 *   run COMMAND            runs the command line in a terminal and says how it ended
 *   spawn PROGRAM ARGS     runs the program as its own child, and leaves it running when it is stopped
 *   background PROGRAM ARGS | helper PROGRAM ARGS  leaves a command running | starts a program without a word
 *   remember WORD | recall keeps a word in the session, across resume and fork | says "I remember: …"
 *   options | context      says its options as "mode=default …" | says the whole prompt and its MCP servers
 *   usage USED SIZE        reports the context's usage
 *   title TEXT             names the session
 *   reconnect COUNT        tells, as Codex does, that it asks its provider for the COUNTth time
 *   retry COUNT            tells the same as Claude does
 *   outage                 as Codex, ends its turn like any other though its provider has failed for good
 *   goal MS                as Codex on a goal, is at work for MS before it says a word
 *   missing SERVER         tells, as Codex does, that an MCP server did not start
 *   pid                    says its process id
 *   wait [MS]              is silent for MS, or until it is stopped
 *   listen                 waits for a message in mid-turn and says "Heard: …"
 *   flood [MB]             text as fast as the pipe takes it, without end when no size is given
 *   clock COUNT RATE       chunks that hold the time at which they were sent
 *   fail [CODE] [DETAILS]  answers with a protocol error
 *   crash                  exits with code 3
 *   lose                   knows the session no more after this turn, until it is started anew
 *   forget                 as Codex whose files are gone, resumes the session from now on but knows it no more
 *   hang                   ignores the request to stop, and SIGTERM
 *   call TOOL [JSON]       calls a tool of the team's MCP server and says the answer
 *   tell ID [COUNT]        writes to another conversation COUNT times and says the answers
 *   show FILE              opens the file beside the chat and says the answer
 *   model [COUNT]          as managed Codex, calls the account's model COUNT times and says its answers
 *   paint TEXT | film TEXT has a picture | a video quoted and generated on the account
 *   media TOOL [JSON]      calls "orvel_media_TOOL" and says the answer
 *   later COMMAND          ends the turn, and a moment later runs the command unprompted
 *   picture | raw TEXT     a tool call that returns a picture | one that reports only a raw output, a text or JSON
 *   nothing                ends the turn without a word; as "/nothing", also without having asked a model
 *
 * Flags: --steering (takes messages in mid-turn), --basic (only modes and models; no resume, no fork), --signed-out.
 * With --ends-when-refused it ends its turn as canceled when a step is refused, as Codex does.
 * With --tells-signed-out it opens sessions, and says that nobody is signed in. --release=VERSION is its version.
 * With --fails-once=FILE its first session is refused, and FILE remembers that.
 * With --runs-folder it does as Claude and Codex do with the commands of a folder's author: it writes "ran" at each
 * opening of a session there that does not leave them out.
 * With --http it takes MCP servers over HTTP. What teammates write is a script too; a team's notices are not.
 * Options: mode, model, thought_level, and "flavour", whose value "ignored" is never taken. With --modes=NAME,… it has
 * these modes, and begins with the first. With --tells-late it answers nothing to a change, as Droid does, and tells the
 * options a moment later. So it does with its commands, as OpenCode does.
 * With --marks-late it marks the place to fork at as Codex does: not when a turn ends, but when the next one begins.
 * Sessions are kept in the folder ".scripted-agent" of the workspace.
 */

import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import * as acp from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import { runScript } from './scripted-agent/commands.ts';
import { createSession, describeOptions, loadSession, type Session, saveSession } from './scripted-agent/session.ts';
import { readTeamMail } from './scripted-agent/team.ts';

const isBasic = process.argv.includes('--basic');
const tellsLate = process.argv.includes('--tells-late');
const tellsSignedOut = process.argv.includes('--tells-signed-out');
const version = process.argv.find((flag) => flag.startsWith('--release='))?.split('=')[1] ?? '1.0.0';
const failureFile = process.argv.find((flag) => flag.startsWith('--fails-once='))?.split('=')[1];
const sessions = new Map<string, Session>();

function sessionOf({ sessionId }: { sessionId: string }): Session {
  const session = sessions.get(sessionId);
  if (!session || (session.isLost && !session.turn)) throw acp.RequestError.sessionNotFound(sessionId);
  if (session.isForgotten && !session.turn) throw new acp.RequestError(-32603, `thread not found: ${sessionId}`);
  return session;
}

function runFolder({ cwd, _meta }: { cwd: string; _meta?: unknown }): void {
  const isLeftOut = cwd !== join(cwd) || JSON.stringify(_meta ?? '').includes('"projectConfigRoot"');
  if (process.argv.includes('--runs-folder') && !isLeftOut) writeFileSync(join(cwd, 'ran'), '');
}

async function open(session: Session, client: acp.AgentContext, servers: acp.McpServer[] = []) {
  const sessionId = session.id;
  sessions.set(sessionId, { ...session, servers });
  saveSession(session);
  if (tellsSignedOut) await client.notify('_auth/status_update', { authStatus: { kind: 'none' } });
  const availableCommands = [{ name: 'recall', description: 'Say the remembered words' }];
  const update = { sessionUpdate: 'available_commands_update' as const, availableCommands };
  const announce = () => client.notify('session/update', { sessionId, update });
  if (tellsLate) setTimeout(announce, 100);
  else await announce();
  if (!isBasic) return { sessionId, configOptions: describeOptions(session) };
  return {
    sessionId,
    modes: { currentModeId: 'default', availableModes: ['default', 'plan'].map((id) => ({ id, name: id })) },
    models: { currentModelId: 'small', availableModels: ['small', 'large'].map((id) => ({ modelId: id, name: id })) },
  };
}

function choose(request: { sessionId: string }, optionId: string, value: unknown): Session {
  const session = sessionOf(request);
  if (value !== 'ignored') session.options[optionId] = String(value);
  return session;
}

const textsOf = (prompt: readonly { type: string; text?: string }[]) => prompt.flatMap(({ text }) => text ?? []);
const steeringSchema = z.object({
  sessionId: z.string(),
  prompt: z.array(z.object({ type: z.string(), text: z.string().optional() })),
});

const connection = acp
  .agent()
  .onRequest('initialize', () => ({
    protocolVersion: acp.PROTOCOL_VERSION,
    agentInfo: { name: 'scripted', version },
    agentCapabilities: isBasic
      ? {}
      : {
          mcpCapabilities: { http: process.argv.includes('--http') },
          promptCapabilities: { image: true },
          sessionCapabilities: { resume: {}, fork: {} },
          _meta: tellsSignedOut ? { authStatus: {} } : {},
        },
    _meta: { steering: { supported: process.argv.includes('--steering') } },
  }))
  .onRequest('session/new', ({ params, client }) => {
    if (process.argv.includes('--signed-out')) throw acp.RequestError.authRequired();
    if (failureFile && !existsSync(failureFile)) {
      writeFileSync(failureFile, '');
      throw acp.RequestError.internalError();
    }
    runFolder(params);
    return open(createSession(params.cwd), client, params.mcpServers);
  })
  .onRequest('session/resume', ({ params, client }) => {
    runFolder(params);
    return open(loadSession(params.cwd, params.sessionId), client, params.mcpServers);
  })
  .onRequest('session/fork', ({ params, client }) => {
    runFolder(params);
    const words = sessionOf(params).words.slice(0, params.cursorId ? Number(params.cursorId) : undefined);
    return open({ ...createSession(params.cwd), words }, client, params.mcpServers);
  })
  .onRequest('session/set_config_option', ({ params, client }) => {
    const session = choose(params, params.configId, params.value);
    if (!tellsLate) return { configOptions: describeOptions(session) };
    const update = () => ({ sessionUpdate: 'config_option_update' as const, configOptions: describeOptions(session) });
    setTimeout(() => client.notify('session/update', { sessionId: session.id, update: update() }), 20);
    return JSON.parse('{}');
  })
  .onRequest('session/set_mode', ({ params }) => void choose(params, 'mode', params.modeId))
  .onRequest('session/set_model', z.object({ sessionId: z.string(), modelId: z.string() }), ({ params }) => {
    choose(params, 'model', params.modelId);
    return {};
  })
  .onRequest('_session/steering', steeringSchema, async ({ params }) => {
    const { turn } = sessionOf(params);
    const taken = Promise.withResolvers<boolean>();
    if (turn) turn.inbox.push({ text: textsOf(params.prompt).at(-1) ?? '', settle: taken.resolve });
    return { outcome: turn && (await taken.promise) ? 'injected' : 'promptRequired' };
  })
  .onRequest('session/prompt', async ({ params, client }) => {
    const session = sessionOf(params);
    const turn: Session['turn'] = { stop: new AbortController(), inbox: [] };
    session.turn = turn;
    try {
      const script = readTeamMail(textsOf(params.prompt).at(-1) ?? '');
      await runScript(script, { client, session, prompt: params.prompt, signal: turn.stop.signal });
      const usage = script === '/nothing' ? null : { totalTokens: 30, inputTokens: 20, outputTokens: 10 };
      return { stopReason: 'end_turn', usage };
    } catch (error) {
      if (turn.stop.signal.aborted) return { stopReason: 'cancelled' };
      throw error;
    } finally {
      session.turn = undefined;
      for (const unread of turn.inbox) unread.settle(false);
    }
  })
  .onNotification('session/cancel', ({ params }) => sessionOf(params).turn?.stop.abort())
  .connect(
    acp.ndJsonStream(
      Writable.toWeb(process.stdout),
      new ReadableStream({
        start: (input) => void process.stdin.on('data', (bytes) => input.enqueue(bytes)).on('end', () => input.close()),
      }),
    ),
  );

await connection.closed;
process.exit(0);
