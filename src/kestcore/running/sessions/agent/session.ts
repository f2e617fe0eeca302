import type {
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionUpdate,
} from '@agentclientprotocol/sdk/unstable';
import type { SlashCommand } from '../../../../common/records/agent.ts';
import type { McpServerStatus } from '../../../../common/records/mcp.ts';
import { errorMessage, fieldsOf, itemsOf } from '../../../../common/values.ts';
import { readMcpStatuses } from '../../../base/acp/kestrix-contract.ts';
import {
  agentFailure,
  capabilitiesOf,
  closeSession,
  createSessionFiles,
  createSessionOptions,
  createTerminals,
  describeFailure,
  duringStart,
  isAgentRefusal,
  openSession,
  type SessionClient,
  type SessionFiles,
  type SessionOptions,
  type TerminalWatcher,
  toSlashCommands,
} from '../../../base/acp/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { readActivity, readServerFailure } from '../dialects/own-words.ts';
import { RETRY_REPORTS } from '../dialects/retries.ts';
import { createTranslator, translateCall } from '../dialects/translator.ts';
import { isGranted } from '../requests/permission.ts';
import type { Connections } from './connections.ts';
import { engineSessionMeta, isEngineWorking, usesKestrix } from './kestrix.ts';
import { createLiveFiles } from './live-files.ts';
import { chooseMcpServers } from './mcp-servers.ts';
import { resumeOrCreate } from './open-session.ts';
import { createReports } from './reports.ts';
import { noteSurroundings } from './surroundings.ts';
import { applyWishes, isRefusedForTrust, tellMissingWishes } from './wishes.ts';

/** The turn that the agent is working on. */
export interface TurnListener extends Omit<SessionClient, 'tools' | 'requestPermission'> {
  turnId: string;
  requestPermission(
    request: RequestPermissionRequest,
    withdrawn: AbortSignal,
    noteAllowed: SessionFiles['noteAllowed'],
  ): Promise<RequestPermissionResponse>;
  watchTerminal(): TerminalWatcher;
}

/** Gives the turn that is to hear an agent which goes on by itself, after the turn that we began has ended. */
export type FindListener = () => TurnListener | undefined;

const OUTPUT_UPDATES = ['agent_message_chunk', 'agent_thought_chunk', 'tool_call', 'plan'];

export type AgentSession = Awaited<ReturnType<typeof startAgentSession>>;

/** Starts or joins the agent's process, and opens the conversation's session with its servers and chosen options. */
export async function startAgentSession(
  context: SessionContext,
  connections: Connections,
  launchable: LaunchableConversation,
  { signal, findListener, lostId }: { signal: AbortSignal; findListener: FindListener; lostId: string | undefined },
) {
  const { conversations, store } = context;
  const { conversation, launch, workspace } = launchable;
  const surroundings = await noteSurroundings(context, launchable);
  await using starting = new AsyncDisposableStack();
  const { connection, release, condemn } = await connections.lease(launchable, surroundings.startFolder, signal);
  starting.defer(release);

  const mcp = await chooseMcpServers(context, launchable, connection);
  const folder = await surroundings.folder.open(connection.handshake.agentInfo);
  const request = {
    ...folder,
    mcpServers: mcp.servers,
    _meta: engineSessionMeta(context.providers, launchable) ?? {
      claudeCode: {
        options: allowReading(folder._meta?.claudeCode.options, await context.skills.listFolders(conversation.id)),
        ...RETRY_REPORTS,
      },
    },
  };
  const earlierId = store.findBinding(conversation.id)?.sessionId;
  const open = () => resumeOrCreate(connection, request, earlierId === lostId ? undefined : earlierId);
  const { sessionId, answer } = await duringStart(openSession(connection, open), signal);
  let isHandedOver = false;
  starting.defer(() => (isHandedOver ? undefined : closeSession(connection, sessionId)));
  if (sessionId !== earlierId) store.clearForkPoints(conversation.id);

  const checking = new AbortController();
  starting.defer(() => checking.abort());
  let listener: TurnListener | undefined;
  let commands: SlashCommand[] = [];
  let isReady = false;
  let wasPrompted = false;
  let activity: ReturnType<typeof readActivity>;
  // Before its first prompt an agent replays its history, and some say aloud that they have changed an option.
  const requireListener = () => listener ?? (wasPrompted && !options.isChanging() ? findListener() : undefined);
  const reports = createReports(context, launchable, () => listener?.turnId);
  const { translate, noteAnswer, followsYes } = createTranslator(connection.redact);
  const options: SessionOptions = createSessionOptions(connection.agent, sessionId, answer, {
    models: context.doors.warden.listModels(launchable),
    onChange() {
      if (isReady) reports.optionsChanged(options, followsYes());
    },
  });
  const liveFiles = createLiveFiles(context, workspace);
  const files = createSessionFiles(
    workspace,
    () => conversations.listFolders(conversation.id),
    (path) => void liveFiles.announce(path),
  );
  const terminals = createTerminals(workspace, (group) => {
    context.registry.track(group, { conversation_id: conversation.id, agent_type: conversation.type });
    return requireListener()?.watchTerminal() ?? (() => {});
  });
  starting.defer(terminals.killAll);

  function update(reported: SessionUpdate): void {
    const change = translate(reported);
    if (!change || context.doors.warden.isAside(change)) return;
    options.observe(change);
    liveFiles.observe(change);
    if ('kind' in change && change.kind === 'execute') connection.noteCommand();
    if (change.sessionUpdate === 'available_commands_update') {
      commands = withClearCommand(toSlashCommands(change.availableCommands));
      reports.commandsChanged(commands);
    } else if (change.sessionUpdate === 'usage_update') {
      const { used, size, cost } = change;
      reports.usageChanged({ used, size, ...(cost && { cost: { amount: cost.amount, currency: cost.currency } }) });
    } else if (change.sessionUpdate === 'session_info_update') {
      if (change.title) reports.titleMade(change.title, context.doors.gather(conversation).instructions);
      if (readMcpStatuses(change._meta)) showServers(change._meta);
      activity = readActivity(change._meta) ?? activity;
      // The agent goes on by itself, and may think for long before it says a word.
      if (activity?.isActive) requireListener();
    }
    const failure = readServerFailure(change);
    if (failure) {
      mcp.noteFailure(failure);
      showServers(undefined);
    }
    const isWork = OUTPUT_UPDATES.includes(change.sessionUpdate) && !failure;
    (isWork ? requireListener() : listener)?.update(change);
  }

  /** To clear the context is ours to do, so that command is offered also where the agent leaves it out. */
  function withClearCommand(offered: SlashCommand[]): SlashCommand[] {
    const [name] = context.agents.traitsOf(launch.agentId).clearCommands ?? [];
    if (!name || offered.some((command) => command.name === name)) return offered;
    return [...offered, { name, description: 'Start with a clean context' }];
  }

  function showServers(meta: unknown): void {
    const known = conversations.find(conversation.id)?.extra.mcp_statuses ?? [];
    const statuses = mcp.statusesFrom(meta);
    conversations.patchExtra(conversation.id, { mcp_statuses: statuses }, { announce: true });
    const news = statuses.filter(({ id }) => !known.some((status) => status.id === id && status.needs_auth));
    void tellSignedOut(news);
  }

  async function tellSignedOut(statuses: readonly McpServerStatus[]): Promise<void> {
    try {
      const names = await mcp.findSignedOut(statuses, checking.signal);
      if (names.length > 0) reports.serversSignedOut(names);
    } catch (error) {
      console.warn(`[mcp] The sign-ins of conversation ${conversation.id} were not checked: ${errorMessage(error)}`);
    }
  }

  /** For a value that nobody waits on: when the agent refuses it, windows go on showing the one that holds. */
  async function setIfAccepted(id: string, value: string): Promise<void> {
    try {
      await options.set(id, value);
    } catch (error) {
      if (!isAgentRefusal(error)) throw error;
      reports.optionRefused(value, describeFailure(error).message);
    }
  }

  const detach = connection.attach(sessionId, {
    update,
    async requestPermission(asked, withdrawn) {
      const request = { ...asked, toolCall: translateCall(asked.toolCall) };
      const answer = await requireListener()?.requestPermission(request, withdrawn, files.noteAllowed);
      noteAnswer(isGranted(request, answer));
      return answer ?? { outcome: { outcome: 'cancelled' } };
    },
    elicit: async (...call) => requireListener()?.elicit(...call) ?? { action: 'cancel' },
    tools: { files, terminals },
  });
  starting.defer(detach);

  if (sessionId !== earlierId) reports.openedFresh(options);
  const { trust } = context.agents.traitsOf(launch.agentId);
  const isDistrusted = trust && (await duringStart(isRefusedForTrust(options, trust.refusedMode), signal));
  if (isDistrusted) reports.folderUntrusted();
  if (surroundings.folder.leavesOut) reports.folderLeftOut();
  await duringStart(applyWishes(options, launchable, setIfAccepted), signal);
  tellMissingWishes(context, options, launchable, reports);
  isReady = true;
  const { prompt, canFork, canLoad, canResume } = capabilitiesOf(connection);
  const at_turn =
    usesKestrix(launchable) || context.agents.lastReportOf(launch.agentId).fork_capability?.at_turn === true;
  reports.optionsChanged(options);
  context.agents.remember(launch.agentId, {
    prompt_capability: prompt,
    ...(canFork && { fork_capability: { at_turn } }),
  });
  showServers(answer._meta);
  context.agents.recordSuccess(launch.agentId);
  starting.defer(connection.watchSignIn(reports.signInChanged));

  async function isOutdated(): Promise<boolean> {
    // An update can wait where it would cost the agent what it knows or has running.
    const mayUpdate = async () => (canLoad || canResume) && !(await isWorking());
    return (await surroundings.haveChanged(mayUpdate)) || mcp.haveChanged();
  }

  /** Whether anything of the session still runs, also after its turn, as a server in the background does. */
  const isWorking = async () =>
    terminals.areRunning() ||
    (usesKestrix(launchable) ? isEngineWorking(connection, sessionId) : connection.isWorking());

  const running = starting.move();
  const closing = new AbortController();
  let closed: Promise<void> | undefined;

  function close(): Promise<void> {
    closing.abort(agentFailure('USER_AGENT_DISCONNECTED', 'The agent was stopped'));
    closed ??= running.disposeAsync();
    return closed;
  }

  return {
    id: sessionId,
    connection,
    options,
    terminals,
    reports,
    mcpServers: mcp.servers,
    folder,
    isOutdated,
    isWorking,
    /** For a session that is taken up again at once in the same engine, which then closes the former one by itself. */
    handOver(): void {
      isHandedOver = true;
    },
    isHandedOver: () => isHandedOver,
    /** Whether it says that it works, also where no prompt has asked it to. Most agents never say. */
    isActive: () => activity?.isActive,
    /** Whether the model's service has, though the agent ends its turn as if all were well. */
    hasFailed: () => activity?.hasFailed === true,
    /** Fires with an `AgentFailure` when the session is closed or its agent is gone. */
    ended: AbortSignal.any([closing.signal, connection.lost]),
    getCommands: () => commands,
    setIfAccepted,
    setListener(turn: TurnListener | undefined): void {
      listener = turn;
      wasPrompted = true;
      // A command that asks no model would fail like the turn before it.
      if (activity?.hasFailed) activity = undefined;
    },
    close,
    /** Closes a session whose agent does not answer, at no cost to other sessions in the same process. */
    abandon(): Promise<void> {
      condemn();
      return close();
    },
  };
}

/** Claude would ask for each file, as these lie outside of its folder. */
function allowReading(options: object | undefined, folders: readonly string[]): object {
  const settings = fieldsOf(fieldsOf(options).settings);
  const permissions = fieldsOf(settings.permissions);
  // Its paths begin with two strokes when they begin at the root.
  const allow = [...itemsOf(permissions.allow), ...folders.map((folder) => `Read(/${folder}/**)`)];
  return { ...options, settings: { ...settings, permissions: { ...permissions, allow } } };
}
