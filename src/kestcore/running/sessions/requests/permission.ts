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
import type { Consent, Question } from '../doors.ts';
import { fileChangesIn, textIn } from '../transcript/tool-rows.ts';
import { chosenValue, isRefusal, type OpenRequest } from './open-request.ts';

const ACTION_BY_KIND: Record<string, string> = { execute: 'exec', delete: 'edit', move: 'edit', search: 'read' };

// Cards that were not made from the agent's own options answer with these words.
const KIND_BY_COMMON_VALUE = new Map<string | undefined, PermissionOptionKind>([
  ['allow', 'allow_once'],
  ['proceed_once', 'allow_once'],
  ['proceed_always', 'allow_always'],
]);

const paramsSchema = z.record(z.string(), z.string());

export function permissionRequest(
  id: string,
  call: ToolCallUpdate,
  options: readonly PermissionOption[],
  isKestrix: boolean,
  own_tool?: OwnTool,
): OpenRequest<RequestPermissionResponse> {
  const title = call.title ?? undefined;
  const kind = call.kind ?? undefined;
  const input = isRecord(call.rawInput) ? call.rawInput : undefined;
  const file_changes = fileChangesIn(call);
  const description = textIn(call);
  const confirmation: Confirmation = {
    id,
    call_id: id,
    own_tool,
    title,
    description,
    action: kind && (ACTION_BY_KIND[kind] ?? kind),
    command_type: detailOf(input),
    raw_input: input,
    file_changes,
    options: options.map(({ name, kind, optionId, _meta }) => ({
      label: stockOptionKey(name, kind) ?? name,
      value: optionId,
      params: paramsSchema.safeParse(_meta?.params).data,
    })),
  };
  const acpContent: AcpPermissionContent = {
    tool_call: { tool_call_id: id, title, kind, raw_input: input },
    own_tool,
    description,
    file_changes,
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
  const request = permissionRequest(id, { toolCallId: id, title, rawInput: input }, options, true, tool);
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

/** Exactly what the user would allow: the command, or else the whole input. */
function detailOf(input: Record<string, unknown> | undefined): string | undefined {
  if (!input) return undefined;
  return typeof input.command === 'string' ? input.command : JSON.stringify(input, null, 2);
}

export function isGranted(
  { options }: RequestPermissionRequest,
  answer: RequestPermissionResponse | undefined,
): boolean {
  const chosen = answer?.outcome.outcome === 'selected' ? answer.outcome.optionId : undefined;
  return options.some(({ optionId, kind }) => optionId === chosen && kind.startsWith('allow'));
}
