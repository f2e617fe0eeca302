import {
  type AgentContext,
  type ContentBlock,
  type McpServer,
  type PromptResponse,
  RequestError,
  type SessionUpdate,
} from '@agentclientprotocol/sdk/unstable';
import type { ModelChoice, PromptMeta } from '../../../base/acp/kestrix-contract.ts';
import { prepareModel } from '../model/ask.ts';
import type { Background } from '../tools/background.ts';
import { BUILTIN_TOOLS } from '../tools/builtin.ts';
import { createMissingNote, startMcpServers } from '../tools/mcp.ts';
import { createSeenFiles } from '../tools/seen-files.ts';
import { findSpan } from './context-limit.ts';
import type { Journal } from './journal.ts';
import { configOptionsOf, entryForOption } from './options.ts';
import { needsPermission } from './permissions.ts';
import { runTurn } from './turn.ts';

export type Session = Awaited<ReturnType<typeof startSession>>;

export async function startSession(
  journal: Journal,
  workspace: string,
  servers: readonly McpServer[],
  firstModel: ModelChoice | undefined,
  background: Background,
) {
  const { sessionId } = journal;
  let reportServers: (() => void) | undefined;
  if (firstModel) void prepareModel(firstModel);
  // Before the first prompt there is nobody to tell.
  let hasServerNews = false;
  const mcp = await startMcpServers(servers, workspace, () => {
    hasServerNews = !reportServers;
    reportServers?.();
  });
  hasServerNews = false;
  const tellMissing = createMissingNote();
  const seenFiles = createSeenFiles(() => findSpan(journal.entries));
  let model = firstModel;
  let running: { stopper: AbortController; ended: Promise<unknown> } | undefined;

  const configOptions = () => configOptionsOf(journal.entries, model);

  function selectModel({ protocol, name }: ModelChoice) {
    model = { protocol, name };
    return configOptions();
  }

  async function answer(prompt: ContentBlock[], meta: PromptMeta, client: AgentContext, signal: AbortSignal) {
    const tell = (update: SessionUpdate) => client.notify('session/update', { sessionId, update });
    reportServers = () =>
      void tell({ sessionUpdate: 'session_info_update', _meta: { kestrix: { mcpStatuses: mcp.listStatuses() } } });
    if (hasServerNews) reportServers();
    hasServerNews = false;
    if (meta.model.name !== model?.name || meta.model.protocol !== model.protocol) {
      await tell({ sessionUpdate: 'config_option_update', configOptions: selectModel(meta.model) });
    }
    await mcp.prepareTurn(meta.model.protocol, BUILTIN_TOOLS.length);
    return runTurn(prompt, {
      ...meta,
      rules: [meta.rules, tellMissing(mcp.listStatuses())].filter(Boolean).join('\n\n'),
      journal,
      workspace,
      seenFiles,
      background,
      getTools: () => [...BUILTIN_TOOLS, ...mcp.getTools()],
      signal,
      tell,
      requestPermission: (toolCall, options) =>
        client.request('session/request_permission', { sessionId, toolCall, options }),
    });
  }

  return {
    mcpStatuses: mcp.listStatuses(),
    configOptions,
    selectModel,

    setOption(optionId: string, value: unknown) {
      journal.append(entryForOption(optionId, value, model));
      return configOptions();
    },

    async isApproved(action: string, command = ''): Promise<boolean> {
      if (action === 'exec') return !(await needsPermission({ type: 'command', command, workspace }, journal.entries));
      if (action !== 'read' && action !== 'edit') return false;
      return !(await needsPermission({ type: action, path: workspace, isInWorkspace: true }, journal.entries));
    },

    async prompt(prompt: ContentBlock[], meta: PromptMeta, client: AgentContext): Promise<PromptResponse> {
      if (running) throw RequestError.invalidRequest(undefined, 'A turn is already running');
      const stopper = new AbortController();
      const ended = answer(prompt, meta, client, stopper.signal);
      running = { stopper, ended };
      try {
        return await ended;
      } finally {
        running = undefined;
        void background.look();
      }
    },

    isWorking: background.look,

    cancel: () => running?.stopper.abort(),

    journal,
    background,

    async stop({ keepsBackground = false } = {}): Promise<void> {
      running?.stopper.abort();
      // How the turn ended is told to whoever prompted.
      await Promise.allSettled([running?.ended]);
      await Promise.all([keepsBackground || background.end(), mcp.stop()]);
    },
  };
}
