import type { PermissionOption, RequestPermissionResponse, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { AskQuestion } from '../../../../common/records/confirmation.ts';
import { isRefusal, type OpenRequest } from '../requests/open-request.ts';

const choiceSchema = z.object({ label: z.string(), description: z.string().optional() });
const questionSchema = z.object({
  question: z.string(),
  header: z.string().optional(),
  multiSelect: z.boolean().optional(),
  options: z.array(choiceSchema).optional(),
});
const inputSchema = z.object({ questions: z.array(questionSchema).min(1) });

/** Qwen asks its questions as a permission to "Submit" them, and takes the answers beside the outcome. */
export function qwenQuestionRequest(
  id: string,
  { title, rawInput }: ToolCallUpdate,
  options: readonly PermissionOption[],
): OpenRequest<RequestPermissionResponse> | undefined {
  const submit = options.find(({ name }) => name === 'Submit');
  const input = inputSchema.safeParse(rawInput).data;
  if (!submit || !input) return undefined;
  const questions = input.questions.map(
    ({ multiSelect, ...question }): AskQuestion => ({ ...question, multi_select: multiSelect }),
  );
  const no = options.find(({ kind }) => kind === 'reject_once');
  const cancelled: RequestPermissionResponse = { outcome: { outcome: 'cancelled' } };
  return {
    frame: { type: 'ask', data: { request_id: id, questions } },
    confirmation: { id, call_id: id, title: title ?? undefined, options: [], questions },
    cancelled,
    interpret(reply) {
      if (isRefusal(reply)) return no ? { outcome: { outcome: 'selected', optionId: no.optionId } } : cancelled;
      if (typeof reply === 'string' || !('answers' in reply)) return undefined;
      const answers = Object.fromEntries(reply.answers.map(({ labels }, index) => [index, labels.join(', ')]));
      return Object.assign({ outcome: { outcome: 'selected', optionId: submit.optionId } as const }, { answers });
    },
  };
}
