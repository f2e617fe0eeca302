import { randomUUID } from 'node:crypto';
import type { Implementation } from '@agentclientprotocol/sdk/unstable';
import type { SlashCommand } from '../../../../common/records/agent.ts';
import type { ConfigOption } from '../../../../common/records/config-option.ts';
import type { AgentStatusContent } from '../../../../common/records/message.ts';
import type { StreamFrameBody } from '../../../../common/records/stream.ts';
import type { TipsMessageContent } from '../../../../common/records/tip.ts';
import type { ContextUsage } from '../../../../common/records/usage.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { type SessionOptions, SIGNED_OUT } from '../../../base/acp/service.ts';
import { findCommand } from '../../../data/agents/find-command.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import { textOf } from '../../../data/messages/service.ts';
import type { SessionContext } from '../context.ts';
import { createRowWriter } from '../transcript/row-writer.ts';
import { isQuoted } from '../turn/briefing.ts';
import { usesKestrix } from './kestrix.ts';
import { versionTip } from './version-tip.ts';

/** Of the programs that ask in a terminal whether a folder is trusted, for those who lack them. */
const NPM_PACKAGES = { claude: '@anthropic-ai/claude-code', codex: '@openai/codex', copilot: '@github/copilot' };
/** Enough to hold the last questions. */
const RECENT_ROWS = 50;

export type Reports = ReturnType<typeof createReports>;

/** Keeps what a session tells about itself, in or between turns, and passes it on to the windows. */
export function createReports(
  {
    agents,
    conversations,
    messages,
    store,
    sendFrame,
  }: Pick<SessionContext, 'agents' | 'conversations' | 'messages' | 'store' | 'sendFrame'>,
  launchable: LaunchableConversation,
  getTurnId: () => string | undefined,
) {
  const { conversation, launch } = launchable;
  const isKestrix = usesKestrix(launchable);
  /** Set by a "yes", as to "Allow for this session", and so not for the next one. */
  let modeOfSession: string | undefined;
  /** The last mode that was kept for the next session. Planning only interrupts it. */
  let modeBeforePlan: string | undefined;

  function send(body: StreamFrameBody): void {
    const envelope = { conversation_id: conversation.id, msg_id: randomUUID(), turn_id: getTurnId() };
    sendFrame({ ...envelope, created_at: Date.now(), ...body });
  }

  /** Only a session that nobody has changed yet tells what the agent's own defaults are. */
  function openedFresh(options: SessionOptions): void {
    agents.remember(launch.agentId, { config_options: structuredClone(options.list()) });
  }

  function optionsChanged(options: SessionOptions, followsYes = false): void {
    const config_options = options.list();
    const defaults = new Map(
      agents.lastReportOf(launch.agentId).config_options?.map((known) => [known.id, known.current_value]),
    );
    agents.remember(launch.agentId, {
      config_options: config_options.map((option) => ({
        ...option,
        current_value: defaults.get(option.id) ?? option.current_value,
      })),
    });
    const mode = options.ofCategory('mode')?.current_value;
    const kept = conversations.find(conversation.id)?.extra.session_mode;
    if (mode !== modeOfSession) modeOfSession = followsYes && mode !== modeBeforePlan ? mode : undefined;
    // Who accepts a plan has ended the planning for good.
    const next = kept === 'plan' && mode !== kept ? 'default' : kept;
    const session_mode = mode === modeOfSession ? next : mode;
    if (session_mode !== 'plan') modeBeforePlan = session_mode;
    const changed = {
      session_mode,
      current_model_id: options.ofCategory('model')?.current_value,
    };
    conversations.patchExtra(conversation.id, Object.fromEntries(Object.entries(changed).filter(([, value]) => value)));
    send({ type: 'acp_config_option', data: { config_options } });
  }

  function titleMade(title: string, instructions: readonly string[]): void {
    const rows = messages.listOfType(conversation.id, 'text', RECENT_ROWS);
    const asked = rows.filter(({ position }) => position === 'right').map(textOf);
    // The first question may be the name, but no later one.
    const first = messages.firstText(conversation.id);
    const later = asked.filter((text) => text !== first);
    if (!isQuoted(title, instructions, later)) conversations.suggestTitle(conversation.id, title);
  }

  function optionRefused(value: string, detail: string): void {
    const content = `The agent did not take the setting "${value}": ${detail}`;
    showTip({ type: 'warning', code: 'AGENT_OPTION_REFUSED', params: { value, detail }, content });
  }

  function modelWithdrawn(model: string, option: ConfigOption): void {
    const used = currentNameOf(option);
    const content = `${model} is no longer available. ${used} is used instead.`;
    showTip({ type: 'warning', code: 'AGENT_MODEL_WITHDRAWN', params: { model, used }, content });
  }

  function modeMissing(mode: string, option: ConfigOption): void {
    const used = currentNameOf(option);
    const content = `The mode "${mode}" is not available. "${used}" is used instead.`;
    showTip({ type: 'warning', code: 'AGENT_MODE_MISSING', params: { mode, used }, content });
  }

  function serversSignedOut(names: readonly string[]): void {
    const servers = names.join(', ');
    const content = `The agent can't use ${servers}: the sign-in is missing or has ended. In Settings > Tools, press "Login" beside the server.`;
    showTip({ type: 'warning', code: 'MCP_SIGN_IN_NEEDED', params: { servers }, content });
  }

  /** Once for each version that the user installs, not in every conversation. */
  function tellVersion(program: Implementation | null | undefined): void {
    if (!program || agents.lastReportOf(launch.agentId).told_version === program.version) return;
    const tip = versionTip(program, agents.traitsOf(launch.agentId).verifiedVersion);
    if (!tip) return;
    showTip(tip);
    agents.remember(launch.agentId, { told_version: program.version });
  }

  function signInChanged(isSignedIn: boolean): void {
    if (isSignedIn) agents.recordSuccess(launch.agentId);
    else agents.recordFailure(launch.agentId, SIGNED_OUT);
  }

  function workEnded(): void {
    const content = 'The agent was ended, and with it what it still ran in the background.';
    showTip({ type: 'warning', code: 'AGENT_WORK_ENDED', content });
  }

  function folderUntrusted(): void {
    const { team_id, is_temporary_workspace, workspace: folder } = conversation.extra;
    const content = 'Gemini does not trust this folder. To trust it, run "gemini" in it in a terminal.';
    // Without MCP servers, a member has none of the team's tools.
    const ofPerson = team_id ? 'GEMINI_OUT_OF_TEAM' : 'GEMINI_FOLDER_UNTRUSTED';
    // A folder of ours was trusted until settings came to lie there, and the person has never chosen it.
    const code = is_temporary_workspace ? 'GEMINI_SETTINGS_UNTRUSTED' : ofPerson;
    showOnce({ type: 'warning', code, params: { folder }, content });
  }

  function folderLeftOut(): void {
    const { asksInTerminal: program } = agents.traitsOf(launch.agentId);
    // Who has added the agent through npx has only its adapter.
    const command = program && !findCommand(program) ? `npx ${NPM_PACKAGES[program]}` : program;
    const agent = agents.find(launch.agentId)?.name;
    const content = `${agent} doesn't trust this folder, and leaves out what lies there for it, such as settings, commands and MCP servers. To trust the folder, run "${command}" in it in a terminal.`;
    showOnce({ type: 'warning', code: 'AGENT_FOLDER_UNTRUSTED', params: { agent, command }, content });
  }

  /** For what holds at each of the many starts of an agent. */
  function showOnce(tip: TipsMessageContent): void {
    const tips = messages.listOfType(conversation.id, 'tips', RECENT_ROWS);
    if (!tips.some(({ content }) => fieldsOf(content).code === tip.code)) showTip(tip);
  }

  function showTip(data: TipsMessageContent): void {
    const id = randomUUID();
    const writer = createRowWriter({ messages, sendFrame }, conversation.id, getTurnId());
    writer.insert({ id, type: 'tips', content: data });
    writer.send(id, { type: 'tips', data });
  }

  /** Windows time the request from here to the turn's last frame, in their console. */
  function requestBegan(options: SessionOptions, chosenModel: string | undefined): void {
    const data = {
      timestamp: Date.now(),
      backend: conversation.extra.backend,
      model_id: options.ofCategory('model')?.current_value ?? chosenModel,
      session_mode: options.ofCategory('mode')?.current_value,
    };
    send({ type: 'request_trace', data });
  }

  function commandsChanged(commands: SlashCommand[]): void {
    agents.remember(launch.agentId, { available_commands: commands });
    if (!isKestrix) send({ type: 'available_commands', data: { commands } });
  }

  /** Token counts alone are no usage: they are kept only beside a report of the context. */
  function usageChanged(changes: Partial<ContextUsage>): void {
    const { used, size = 0, ...rest } = { ...store.findUsage(conversation.id), ...changes };
    if (used === undefined) return;
    const usage = { used, size, ...rest };
    store.saveUsage(conversation.id, usage);
    // In a kestrix conversation the window keeps these from the counts in the "finish" frame.
    if (isKestrix) return;
    conversations.patchExtra(conversation.id, {
      last_token_usage: { total_tokens: used, cost: usage.cost, breakdown: usage._meta },
      last_context_limit: size,
    });
    send({ type: 'acp_context_usage', data: usage });
  }

  return {
    openedFresh,
    optionsChanged,
    titleMade,
    optionRefused,
    modelWithdrawn,
    modeMissing,
    serversSignedOut,
    tellVersion,
    signInChanged,
    workEnded,
    folderUntrusted,
    folderLeftOut,
    requestBegan,
    commandsChanged,
    usageChanged,
  };
}

function currentNameOf({ options, current_value }: ConfigOption): string {
  return options.find(({ value }) => value === current_value)?.name ?? current_value;
}

/** Gives the function that shows how one start of an agent goes, all in one row. The engine's starts are not shown. */
export function createStatusRow(
  { messages, sendFrame }: Pick<SessionContext, 'messages' | 'sendFrame'>,
  launchable: LaunchableConversation,
) {
  const { id: conversation_id, extra } = launchable.conversation;
  const msg_id = randomUUID();
  const created_at = messages.timeOfNext(conversation_id);
  return (status: AgentStatusContent['status']): void => {
    const data = { status, backend: extra.backend, agent_name: extra.agent_name };
    if (!usesKestrix(launchable)) sendFrame({ conversation_id, msg_id, created_at, type: 'agent_status', data });
  };
}
