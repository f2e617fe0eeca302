import { randomUUID } from 'node:crypto';
import type {
  PermissionOption,
  PermissionOptionKind,
  RequestPermissionRequest,
  RequestPermissionResponse,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import { stockOptionKey } from '../../../../common/permission-request.ts';
import type { AcpPermissionContent, Confirmation, OwnTool } from '../../../../common/records/confirmation.ts';
import { isRecord } from '../../../../common/values.ts';
import { readScope } from '../dialects/request-scope.ts';
import type { Consent, Question } from '../doors.ts';
import { chosenValue, isRefusal, type OpenRequest } from './open-request.ts';

const ACTION_BY_KIND: Record<string, string> = { execute: 'exec', delete: 'edit', move: 'edit', search: 'read' };

// Cards that were not made from the agent's own options answer with these words.
const KIND_BY_COMMON_VALUE = new Map<string | undefined, PermissionOptionKind>([
  ['allow', 'allow_once'],
  ['proceed_once', 'allow_once'],
  ['proceed_always', 'allow_always'],
]);

const paramsSchema = z.record(z.string(), z.string());

interface Asker {
  isKestrix: boolean;
  /** The conversation's own folder. */
  workspace: string;
  own_tool?: OwnTool;
  /** The files that somebody has written since the user was first asked. */
  written?: readonly string[];
}

export function permissionRequest(
  id: string,
  call: ToolCallUpdate,
  offered: readonly PermissionOption[],
  { isKestrix, workspace, own_tool, written }: Asker,
): OpenRequest<RequestPermissionResponse> {
  const options = putOnceFirst(offered);
  const title = call.title ?? undefined;
  const kind = call.kind ?? undefined;
  const input = isRecord(call.rawInput) ? call.rawInput : undefined;
  const scope = { ...readScope(call, workspace, written), own_tool };
  const confirmation: Confirmation = {
    id,
    call_id: id,
    ...scope,
    title,
    action: kind && (ACTION_BY_KIND[kind] ?? kind),
    command_type: scope.command ?? (input && JSON.stringify(input, null, 2)),
    raw_input: input,
    options: options.map(({ name, kind, optionId, _meta }) => ({
      label: stockOptionKey(name, kind) ?? name,
      value: optionId,
      kind,
      params: paramsSchema.safeParse(_meta?.params).data,
    })),
  };
  const acpContent: AcpPermissionContent = {
    tool_call: { tool_call_id: id, title, kind, raw_input: input },
    ...scope,
    options: options.map(({ optionId, name, kind }) => ({ option_id: optionId, name, kind })),
  };
  const cancelled: RequestPermissionResponse = { outcome: { outcome: 'cancelled' } };

  return {
    frame: isKestrix ? { type: 'permission', data: confirmation } : { type: 'acp_permission', data: acpContent },
    confirmation,
    cancelled,
    interpret(reply) {
      const value = chosenValue(reply);
      const meantKind = isRefusal(reply) ? 'reject_once' : KIND_BY_COMMON_VALUE.get(value);
      const chosen =
        options.find(({ optionId }) => optionId === value) ?? options.find(({ kind }) => kind === meantKind);
      if (chosen) return { outcome: { outcome: 'selected', optionId: chosen.optionId } };
      return isRefusal(reply) ? cancelled : undefined;
    },
  };
}

/** The backend's own question, with the card of the engine's: yes for this once, or no. */
export function consentRequest({
  title,
  input,
  tool,
  values = { yes: 'proceed_once', no: 'cancel' },
}: Question): OpenRequest<Consent | false> {
  const id = randomUUID();
  const options: PermissionOption[] = [
    { optionId: values.yes, kind: 'allow_once', name: 'messages.confirmation.yesAllowOnce' },
    { optionId: values.no, kind: 'reject_once', name: 'mcp.reject' },
  ];
  const request = permissionRequest(id, { toolCallId: id, title, rawInput: input }, options, {
    isKestrix: true,
    workspace: '',
    own_tool: tool,
  });
  return {
    ...request,
    cancelled: false,
    interpret(reply) {
      const { outcome } = request.interpret(reply) ?? {};
      if (!outcome) return undefined;
      const timeZone = typeof reply === 'object' && 'value' in reply ? reply.time_zone : undefined;
      return outcome.outcome === 'selected' && outcome.optionId === values.yes && { timeZone };
    },
  };
}

/** Whoever takes the first button, as with most agents, allows no more than what the card shows. */
function putOnceFirst(options: readonly PermissionOption[]): PermissionOption[] {
  const isYes = ({ kind }: PermissionOption) => kind.startsWith('allow');
  const yes = options.filter(isYes).sort((a, b) => Number(b.kind === 'allow_once') - Number(a.kind === 'allow_once'));
  return options.map((option) => (isYes(option) && yes.shift()) || option);
}

export function isGranted(
  { options }: RequestPermissionRequest,
  answer: RequestPermissionResponse | undefined,
): boolean {
  const chosen = answer?.outcome.outcome === 'selected' ? answer.outcome.optionId : undefined;
  return options.some(({ optionId, kind }) => optionId === chosen && kind.startsWith('allow'));
}
