import { mkdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import type { SlashCommand } from '../../../../common/records/agent.ts';
import type { ConfigOption } from '../../../../common/records/config-option.ts';
import type { McpServerStatus } from '../../../../common/records/mcp.ts';
import { errorMessage, hasErrorCode } from '../../../../common/values.ts';
import { type Retry, readMcpStatuses } from '../../../base/acp/kestrix-contract.ts';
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
  type OptionCategory,
  openSession,
  type SessionClient,
  type SessionOptions,
  type TerminalWatcher,
  toSlashCommands,
} from '../../../base/acp/service.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import type { LaunchResult } from '../../../data/agents/service.ts';
import { isUnattendedMode } from '../../../data/agents/unattended-mode.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { isGranted } from '../requests/permission.ts';
import { isFromBriefing } from '../turn/briefing.ts';
import type { Connections } from './connections.ts';
import { engineSessionMeta, usesKestrix } from './kestrix.ts';
import { createLiveFiles } from './live-files.ts';
import { chooseMcpServers } from './mcp-servers.ts';
import { resumeOrCreate } from './open-session.ts';
import { createReports } from './reports.ts';

/** The turn that the agent is working on. */
export interface TurnListener extends Omit<SessionClient, 'tools'> {
  turnId: string;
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
  { signal, findListener }: { signal: AbortSignal; findListener: FindListener },
) {
  const { conversations, store } = context;
  const { conversation, launch, workspace } = launchable;
  if (conversation.extra.is_temporary_workspace) {
    // It is ours, and who has tidied it away cannot be asked to bring it back. What prevents that shows below.
    await mkdir(workspace, { recursive: true }).catch(() => {});
  }
  const folder = await requireFolder(workspace);
  await using starting = new AsyncDisposableStack();
  const launched = context.agents.launchOf(launch.agentId);
  const program = await findProgram(launched);
  const { connection, release, condemn } = await connections.lease(launchable, signal);
  starting.defer(release);

  const mcp = await chooseMcpServers(context, launchable, connection);
  const request = { cwd: workspace, mcpServers: mcp.servers, _meta: engineSessionMeta(context.providers, launchable) };
  const earlierId = store.findBinding(conversation.id)?.sessionId;
  const open = () => resumeOrCreate(connection, request, earlierId);
  const { sessionId, answer } = await duringStart(openSession(connection, open), signal);
  starting.defer(() => closeSession(connection, sessionId));
  if (sessionId !== earlierId) store.clearForkPoints(conversation.id);

  const checking = new AbortController();
  starting.defer(() => checking.abort());
  let listener: TurnListener | undefined;
  let commands: SlashCommand[] = [];
  let isReady = false;
  let wasPrompted = false;
  // Before its first prompt an agent replays its history, and some say aloud that they have changed an option.
  const requireListener = () => listener ?? (wasPrompted && !options.isChanging() ? findListener() : undefined);
  const reports = createReports(context, launchable, () => listener?.turnId);
  const options: SessionOptions = createSessionOptions(connection.agent, sessionId, answer, {
    models: context.doors.warden.listModels(launchable),
    onChange() {
      if (isReady) reports.optionsChanged(options);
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

  function update(change: SessionUpdate): void {
    if (context.doors.warden.isAside(change)) return;
    options.observe(change);
    liveFiles.observe(change);
    if (change.sessionUpdate === 'available_commands_update') {
      commands = withClearCommand(toSlashCommands(change.availableCommands));
      reports.commandsChanged(commands);
    } else if (change.sessionUpdate === 'usage_update') {
      const { used, size, cost } = change;
      reports.usageChanged({ used, size, ...(cost && { cost: { amount: cost.amount, currency: cost.currency } }) });
    } else if (change.sessionUpdate === 'session_info_update') {
      if (change.title && !isFromBriefing(change.title, context.doors.gather(conversation).instructions)) {
        conversations.suggestTitle(conversation.id, change.title);
      }
      if (readMcpStatuses(change._meta)) showServers(change._meta);
    }
    (OUTPUT_UPDATES.includes(change.sessionUpdate) ? requireListener() : listener)?.update(change);
  }

  /** Its agent may not offer what it would do badly. */
  function withClearCommand(offered: SlashCommand[]): SlashCommand[] {
    const [name] = context.agents.traitsOf(launch.agentId).clearCommands ?? [];
    if (!name || offered.some((command) => command.name === name)) return offered;
    return [...offered, { name, description: 'Start with a clean context' }];
  }

  function tellRetry(title: string, retry: Retry): void {
    if (!listener) return;
    // The tip is a row of its turn, and the log does not show where a turn ends.
    const _meta = { kestrix: { ...retry, episodeId: `${listener.turnId}:${retry.episodeId}` } };
    listener.update({ sessionUpdate: 'notice', severity: 'warning', title, _meta });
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

  /** Once: what is used instead counts as chosen from then on. */
  function tellWithdrawnModel(): void {
    const option = options.ofCategory('model');
    if (!launch.model || !option?.options.length || option.options.some(({ value }) => value === launch.model)) return;
    reports.modelWithdrawn(launch.model, option);
    conversations.recordChoices(conversation.id, { model: option.current_value });
  }

  /** Once too: from then on, the conversation's mode is the one in use. */
  function tellMissingMode(): void {
    const wish = wishedMode(launchable);
    const option = options.ofCategory('mode');
    // "default" stands for whatever the agent begins with.
    if (!wish || wish === 'default' || !option?.options.length || option.current_value === wish) return;
    if (!findChoice(option, wish)) reports.modeMissing(wish, option);
  }

  const { trust } = context.agents.traitsOf(launch.agentId);
  /** Changes when the user trusts another folder. */
  const findTrust = () => (trust ? findFile(join(homedir(), trust.file)) : undefined);
  const trusted = await findTrust();

  async function tellDistrust(): Promise<void> {
    const option = options.ofCategory('mode');
    const mode = option?.current_value;
    if (!trust || !option || !mode || mode === trust.refusedMode) return;
    try {
      await options.set(option.id, trust.refusedMode);
    } catch (error) {
      if (isAgentRefusal(error) && /untrusted/.test(JSON.stringify([error.message, error.data])))
        reports.folderUntrusted();
      return;
    }
    await options.set(option.id, mode);
  }

  const detach = connection.attach(sessionId, {
    update,
    async requestPermission(request, withdrawn) {
      const forgetFiles = await files.noteAsked(request.toolCall);
      const answer = await requireListener()?.requestPermission(request, withdrawn);
      if (!isGranted(request, answer)) forgetFiles();
      return answer ?? { outcome: { outcome: 'cancelled' } };
    },
    elicit: async (...call) => requireListener()?.elicit(...call) ?? { action: 'cancel' },
    tools: { files, terminals },
  });
  starting.defer(detach);

  if (sessionId !== earlierId) {
    reports.openedFresh(options);
    await duringStart(tellDistrust(), signal);
  }
  await duringStart(applyWishes(options, launchable, setIfAccepted), signal);
  tellWithdrawnModel();
  tellMissingMode();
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
  starting.defer(connection.watchRetries(tellRetry));

  /**
   * An agent keeps its servers, and the command and variables (such as a key) that it was started with, also when its
   * program is updated. It works on in its folder when that is moved, whatever stands in its place.
   */
  async function isOutdated(): Promise<boolean> {
    // One that was deleted and added again, as with another key, has another id.
    const current = context.agents.launchOf(conversations.getLaunchable(conversation.id).launch.agentId);
    if (current.kind === 'ready') {
      if (!isDeepStrictEqual(current, launched)) return true;
      // An update can wait where it would cost the agent what it knows or has running.
      if ((canLoad || canResume) && !(await isWorking()) && (await findProgram(current)) !== program) return true;
    }
    if ((await findTrust()) !== trusted) return true;
    return (await mcp.haveChanged()) || (await findFolder(workspace)) !== folder;
  }

  /** Also after its turn, as with a server that it has started in the background. */
  const isWorking = async () => terminals.areRunning() || connection.isWorking();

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
    isOutdated,
    isWorking,
    /** Fires with an `AgentFailure` when the session is closed or its agent is gone. */
    ended: AbortSignal.any([closing.signal, connection.lost]),
    getCommands: () => commands,
    setIfAccepted,
    setListener(turn: TurnListener | undefined): void {
      listener = turn;
      wasPrompted = true;
    },
    close,
    /** Closes a session whose agent does not answer, at no cost to other sessions in the same process. */
    abandon(): Promise<void> {
      condemn();
      return close();
    },
  };
}

/** What tells the folder from another one that takes its path later. */
async function findFolder(path: string): Promise<string | undefined> {
  // Whatever keeps us from the folder, the user has to look at the same path.
  const found = await askDrive(path, () => stat(path, { bigint: true })).catch((error: unknown) => {
    // It may be the same as ever, so a running agent is kept for when the drive is back.
    if (hasErrorCode(error, 'ETIMEDOUT')) throw unavailable(path, errorMessage(error));
    return undefined;
  });
  return found?.isDirectory() ? `${found.dev}:${found.ino}` : undefined;
}

/** What tells an agent's program from the version that takes its place. */
async function findProgram(launch: LaunchResult): Promise<string | undefined> {
  return launch.kind === 'ready' ? findFile(launch.launch.command) : undefined;
}

async function findFile(path: string): Promise<string | undefined> {
  // Its date alone does not tell: some package managers give the files of all versions the same.
  const found = await stat(path, { bigint: true }).catch(() => undefined);
  return found && `${found.dev}:${found.ino}:${found.size}:${found.mtimeNs}`;
}

async function requireFolder(workspacePath: string): Promise<string> {
  const folder = await findFolder(workspacePath);
  if (folder) return folder;
  throw unavailable(workspacePath, `The folder ${workspacePath} is not available`);
}

function unavailable(workspacePath: string, message: string) {
  return agentFailure('WORKSPACE_PATH_RUNTIME_UNAVAILABLE', message, { workspacePath });
}

/** The agent may have left the chosen mode by itself, as when a plan is accepted. */
function wishedMode({ conversation, launch }: LaunchableConversation): string | undefined {
  return conversation.extra.session_mode ?? launch.mode;
}

async function applyWishes(
  options: SessionOptions,
  launchable: LaunchableConversation,
  set: (id: string, value: string) => Promise<void>,
): Promise<void> {
  // The model goes first, because it decides which thought levels there are.
  const wishes: [OptionCategory, string | undefined][] = [
    ['model', launchable.launch.model],
    ['mode', wishedMode(launchable)],
    ['thought_level', launchable.launch.thoughtLevel],
  ];
  for (const [category, wish] of wishes) {
    const option = options.ofCategory(category);
    const choice = option && findChoice(option, wish);
    if (choice && option.current_value !== choice.value) await set(option.id, choice.value);
  }
}

/** An agent's adapters have different names for the mode in which it never asks. */
function findChoice({ options }: ConfigOption, wish = '') {
  const same = options.find(({ value }) => value === wish);
  return same ?? (isUnattendedMode(wish) ? options.find(({ value }) => isUnattendedMode(value)) : undefined);
}
