import type * as acp from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { AgentTraits } from './agent.ts';
import type { SessionFiles } from './files.ts';
import { createSignIn, SIGN_IN_METHOD, signInUpdateSchema } from './sign-in.ts';
import type { Terminals } from './terminals.ts';

const claudeMessageSchema = z.object({ sessionId: z.string(), message: z.unknown() });

/** Our side of one session: what the agent may tell and ask. */
export interface SessionClient {
  update(update: acp.SessionUpdate): void;
  /** The signal fires when the agent withdraws its request. */
  requestPermission(request: acp.RequestPermissionRequest, signal: AbortSignal): Promise<acp.RequestPermissionResponse>;
  elicit(request: acp.CreateElicitationRequest, signal: AbortSignal): Promise<acp.CreateElicitationResponse>;
  /** Absent for a session that may use no tools. */
  tools?: { files: SessionFiles; terminals: Terminals };
}

export function clientCapabilitiesFor({ needsOwnFileAccess = false }: AgentTraits = {}): acp.ClientCapabilities {
  return {
    fs: { readTextFile: !needsOwnFileAccess, writeTextFile: !needsOwnFileAccess },
    terminal: true,
    elicitation: { form: {} },
    session: { cursors: {}, notices: {} },
    _meta: { terminal_output_delta: true },
  };
}

/** Answers the calls of one agent process, each by the client of the session that it names. */
export function createClientSide(library: typeof acp) {
  const clients = new Map<string, SessionClient>();
  // Agents may announce their commands before the answer that tells us the new session's id.
  const earlyCommands = new Map<string, acp.SessionUpdate>();
  const signIn = createSignIn();

  function clientOf({ sessionId }: { sessionId: string }): SessionClient {
    const client = clients.get(sessionId);
    if (!client) throw library.RequestError.sessionNotFound(sessionId);
    return client;
  }

  function toolsOf(request: { sessionId: string }) {
    const { tools } = clientOf(request);
    if (!tools) throw library.RequestError.invalidRequest(undefined, 'this session may use no tools');
    return tools;
  }

  function terminalOf(request: { sessionId: string; terminalId: string }) {
    const terminal = toolsOf(request).terminals.find(request.terminalId);
    if (!terminal) throw library.RequestError.resourceNotFound(request.terminalId);
    return terminal;
  }

  const app = library
    .client()
    .onNotification('session/update', ({ params: { sessionId, update } }) => {
      const client = clients.get(sessionId);
      if (client) client.update(update);
      else if (update.sessionUpdate === 'available_commands_update') earlyCommands.set(sessionId, update);
    })
    // Claude's messages go on as Codex tells the same: in an update of the session.
    .onNotification('_claude/sdkMessage', claudeMessageSchema, ({ params: { sessionId, message } }) =>
      clients.get(sessionId)?.update({ sessionUpdate: 'session_info_update', _meta: { claude: message } }),
    )
    .onNotification(SIGN_IN_METHOD, signInUpdateSchema, ({ params }) => signIn.hear(params))
    .onRequest('session/request_permission', ({ params, signal }) => clientOf(params).requestPermission(params, signal))
    .onRequest('elicitation/create', ({ params, signal }) =>
      'sessionId' in params && typeof params.sessionId === 'string'
        ? clientOf({ sessionId: params.sessionId }).elicit(params, signal)
        : { action: 'decline' },
    )
    .onRequest('fs/read_text_file', async ({ params }) => {
      const content = await toolsOf(params).files.read(params);
      if (content === undefined) throw library.RequestError.resourceNotFound(params.path);
      return { content };
    })
    .onRequest('fs/write_text_file', ({ params }) => toolsOf(params).files.write(params))
    .onRequest('terminal/create', async ({ params }) => ({ terminalId: await toolsOf(params).terminals.start(params) }))
    .onRequest('terminal/output', ({ params }) => terminalOf(params).read())
    .onRequest('terminal/wait_for_exit', ({ params }) => terminalOf(params).ended)
    .onRequest('terminal/kill', ({ params }) => terminalOf(params).kill())
    .onRequest('terminal/release', ({ params }) => toolsOf(params).terminals.release(params.terminalId));

  /** Returns the function that detaches the client again. */
  function attach(sessionId: string, client: SessionClient): () => void {
    clients.set(sessionId, client);
    const commands = earlyCommands.get(sessionId);
    earlyCommands.delete(sessionId);
    if (commands) client.update(commands);
    return () => void clients.delete(sessionId);
  }

  return { app, attach, watchSignIn: signIn.watch };
}
