import { randomUUID } from 'node:crypto';
import type {
  CursorUpdate,
  RequestPermissionResponse,
  SessionUpdate,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable';
import { fieldsOf, isRecord } from '../../../../common/values.ts';
import { allowTime, untilAborted } from '../../../base/waiting.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import { usesKestrix } from '../agent/kestrix.ts';
import { findOwnTool } from '../agent/own-tools.ts';
import type { TurnListener } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import { qwenQuestionRequest } from '../dialects/qwen-questions.ts';
import { elicitationRequest } from '../requests/elicitation.ts';
import { isGranted, permissionRequest } from '../requests/permission.ts';
import { createRequestDesk } from '../requests/request-desk.ts';
import {
  type Files,
  isWidened,
  isWritten,
  lacksOldText,
  readFiles,
  widenPassages,
  withOldTexts,
} from '../transcript/old-texts.ts';
import { createRowWriter } from '../transcript/row-writer.ts';
import { createTranscript } from '../transcript/transcript.ts';

/** OpenCode asks before it has told what a tool of an MCP server, or a skill, will get. */
const LATE_INPUT_MS = 500;

/** Hears the agent during one turn: its output goes to the transcript, its requests to the desk. */
export function createTurnListener(
  context: Pick<SessionContext, 'agents' | 'broadcast' | 'doors' | 'messages' | 'pictures' | 'sendFrame' | 'store'>,
  launchable: LaunchableConversation,
  turn: { id: string; stopping: AbortSignal; onSignOfLife(): void; onWriteFailed(error: unknown): void },
) {
  const { conversation, launch, workspace } = launchable;
  const isKestrix = usesKestrix(launchable);
  const seesForeignWrites = isKestrix || context.agents.traitsOf(launch.agentId).seesForeignWrites;
  const transcript = createTranscript(createRowWriter(context, conversation.id, turn.id, turn.onWriteFailed), {
    turnId: turn.id,
    isKestrix,
    keepPicture: (picture) => context.pictures.keep(conversation.project_id, picture),
  });
  const requests = createRequestDesk({
    timeOfNext: () => context.messages.timeOfNext(conversation.id),
    show(frame, confirmation) {
      transcript.showCard(frame);
      void context.doors.requests.tell({ conversationId: conversation.id, turnId: turn.id, confirmation });
    },
    remove(id) {
      context.broadcast('confirmation.remove', { conversation_id: conversation.id, id });
      turn.onSignOfLife();
    },
  });
  const formerTurnId = context.messages.latest(conversation.id, 'text')?.backend_turn_id;
  const askedCallIds = new Set<string>();
  const awaited = new Map<string, () => void>();
  let runningTerminalCount = 0;

  function noteForkPoint({ cursorId, capabilities, anchor }: CursorUpdate): void {
    if (!capabilities?.fork || anchor?.position === 'before') return;
    // Codex marks a place only when the next turn begins there.
    const turnId = transcript.hasOutput() ? turn.id : formerTurnId;
    if (turnId) context.store.saveForkPoint(conversation.id, turnId, cursorId);
    if (context.agents.lastReportOf(launch.agentId).fork_capability?.at_turn === false) {
      context.agents.remember(launch.agentId, { fork_capability: { at_turn: true } });
    }
  }

  /** Also where nobody is asked. What has been written by the time it is read says nothing of what was there. */
  async function addOldTexts({ toolCallId, content, status }: ToolCallUpdate): Promise<void> {
    if (isKestrix || status === 'completed' || status === 'failed' || !content?.some(lacksOldText)) return;
    const known = withOldTexts({ toolCallId, content }, await readFiles({ toolCallId, content }, workspace));
    const earlier = known?.map((item) =>
      item.type === 'diff' && item.oldText === item.newText ? { ...item, oldText: undefined } : item,
    );
    if (earlier?.some((item) => item.type === 'diff' && item.oldText)) {
      transcript.recordCall({ toolCallId, content: earlier });
    }
  }

  /** Resolves when the agent tells more of the call. */
  function hearMore(callId: string): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    awaited.set(callId, resolve);
    return promise;
  }

  const listener: TurnListener = {
    turnId: turn.id,
    update(update) {
      turn.onSignOfLife();
      if (update.sessionUpdate === 'cursor_update') noteForkPoint(update);
      else if (turn.stopping.aborted && isFailedCall(update)) transcript.recordCall(update, { isCancelled: true });
      else transcript.record(update);
      if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return;
      void addOldTexts(update);
      awaited.get(update.toolCallId)?.();
    },
    async requestPermission(request, withdrawn, noteAllowed) {
      const { toolCall, options } = request;
      const cancelled = { outcome: { outcome: 'cancelled' } } as const;
      if (turn.stopping.aborted) return cancelled;
      let { id, call } = transcript.recordCall(toolCall, { isAsking: true });
      if (!isKestrix && isEmptyInput(call)) {
        await allowTime(hearMore(toolCall.toolCallId), LATE_INPUT_MS);
        if (turn.stopping.aborted) return cancelled;
        ({ id, call } = transcript.recordCall(toolCall, { isAsking: true }));
      }
      const once = options.find(({ kind }) => kind === 'allow_once');
      const ownTool = findOwnTool(context.doors.gather(conversation).ownTools, call);
      if (once && ownTool === 'unasked') return { outcome: { outcome: 'selected', optionId: once.optionId } };
      const look = () => untilAborted(readFiles(call, workspace), turn.stopping).catch(() => undefined);

      /** `shown` is what the files hold now, and `written` those that somebody has written since the user was first asked. */
      async function ask(shown: Files | undefined, written: readonly string[]): Promise<RequestPermissionResponse> {
        if (!shown) return cancelled;
        const content = withOldTexts(call, shown, written);
        if (content) ({ id, call } = transcript.recordCall({ ...toolCall, content }, { isAsking: true }));
        const proposed = { ...call, content: widenPassages(call, shown) };
        // One call may ask twice, and windows remember which ids they have answered.
        const requestId = askedCallIds.has(id) ? randomUUID() : id;
        askedCallIds.add(id);
        const question =
          qwenQuestionRequest(requestId, call, options) ??
          permissionRequest(requestId, proposed, options, {
            isKestrix,
            workspace,
            own_tool: ownTool === 'unasked' ? undefined : ownTool,
            written,
          });
        const answer = await requests.ask(question, withdrawn);
        if (!isGranted(request, answer)) {
          // The engine tells by itself what was refused. What an agent asks no more may run all the same.
          if (!isKestrix && !withdrawn.aborted) transcript.refuseCall(toolCall);
          return answer;
        }
        // Most agents would replace whatever is there by now, and the user has allowed to replace what was shown.
        const now = seesForeignWrites ? shown : await look();
        const paths = question.confirmation.file_changes?.map(({ file_name }) => file_name) ?? [];
        const lost = paths.filter((path) => isWritten(path, shown, now) && !isWidened(path, call, proposed.content));
        if (!now || lost.length > 0) return ask(now, lost);
        noteAllowed(shown);
        return answer;
      }
      return ask(await look(), []);
    },
    async elicit(request, withdrawn) {
      if (turn.stopping.aborted || !('requestedSchema' in request)) return { action: 'cancel' };
      // Codex says such a question in the chat, too, and goes on. The next message answers it, also after the turn.
      if (fieldsOf(request._meta?.codex).delivery === 'async') {
        await new Promise((resolve) => withdrawn.addEventListener('abort', resolve, { once: true }));
        return { action: 'cancel' };
      }
      return requests.ask(elicitationRequest(randomUUID(), request.message, request.requestedSchema), withdrawn);
    },
    watchTerminal() {
      runningTerminalCount += 1;
      return (state) => {
        if (state.exit_status) runningTerminalCount -= 1;
        transcript.recordTerminal(state);
      };
    },
  };

  /** Silence means nothing while the agent waits for the user or for a tool. */
  const isWaiting = () => requests.count() > 0 || runningTerminalCount > 0 || transcript.listOpenCalls().length > 0;
  return { listener, transcript, requests, isWaiting };
}

function isFailedCall(update: SessionUpdate): update is SessionUpdate & { sessionUpdate: 'tool_call_update' } {
  return update.sessionUpdate === 'tool_call_update' && update.status === 'failed';
}

function isEmptyInput({ rawInput }: ToolCallUpdate): boolean {
  return isRecord(rawInput) && Object.keys(rawInput).length === 0;
}
