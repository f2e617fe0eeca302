import type { CreateElicitationResponse, ElicitationContentValue } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { AskAnswer, AskQuestion } from '../../../../common/records/confirmation.ts';
import { isRefusal, type OpenRequest, type Reply } from './open-request.ts';

const titledSchema = z.object({ const: z.string(), title: z.string(), description: z.string().nullish() });
const choicesSchema = z.object({
  enum: z.array(z.string()).nullish(),
  oneOf: z.array(titledSchema).nullish(),
  anyOf: z.array(titledSchema).nullish(),
});
const secretSchema = z.object({ isSecret: z.boolean().optional() });
const fieldSchema = choicesSchema.extend({
  type: z.enum(['string', 'array']),
  title: z.string().nullish(),
  description: z.string().nullish(),
  items: choicesSchema.optional(),
  _meta: secretSchema.extend({ codex: secretSchema.optional() }).nullish(),
});
const questionnaireSchema = z.object({
  properties: z.record(z.string(), fieldSchema),
  required: z.array(z.string()).nullish(),
});
const contentSchema = z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.array(z.string())]));

type Content = Record<string, ElicitationContentValue>;

interface Question {
  name: string;
  card: AskQuestion;
  choices: z.infer<typeof titledSchema>[];
  /** The field that takes an answer which is none of the choices. */
  otherName?: string;
}

/** Choices and secrets become a question card; any other fields a form. */
export function elicitationRequest(
  id: string,
  message: string,
  schema: unknown,
): OpenRequest<CreateElicitationResponse> {
  const questions = readQuestions(message, schema);
  const cards = questions?.map(({ card }) => card);
  const base = { id, call_id: id, title: message, options: [] };
  const form = { ...base, raw_input: { mode: 'form', message, requested_schema: withPlainForm(schema) } };

  function contentOf(reply: Reply): Content | undefined {
    if (typeof reply === 'string' || 'value' in reply) return undefined;
    if ('answers' in reply) return questions && fillIn(questions, reply.answers);
    return reply.elicitation.action === 'accept' ? contentSchema.safeParse(reply.elicitation.content).data : undefined;
  }

  return {
    frame: cards ? { type: 'ask', data: { request_id: id, questions: cards } } : { type: 'permission', data: form },
    confirmation: cards ? { ...base, questions: cards } : form,
    cancelled: { action: 'cancel' },
    interpret(reply) {
      if (isRefusal(reply)) return { action: 'decline' };
      const content = contentOf(reply);
      return content && { action: 'accept', content };
    },
  };
}

/** The protocol lets an agent leave out the type, and windows draw no form without it. */
function withPlainForm(schema: unknown): object {
  return Object.assign({ type: 'object' }, schema);
}

function readQuestions(message: string, schema: unknown): Question[] | undefined {
  const { properties = {}, required } = questionnaireSchema.safeParse(schema).data ?? {};
  const questions: Question[] = [];
  for (const [name, field] of Object.entries(properties)) {
    const source = field.items ?? field;
    const choices = source.oneOf ?? source.anyOf ?? source.enum?.map((value) => ({ const: value, title: value })) ?? [];
    const previous = questions.at(-1);
    const isOptionalText = choices.length === 0 && !required?.includes(name);
    // A schema cannot say "one of these, or something else", so agents put a text such as "fruit_note" after "fruit".
    if (isOptionalText && previous?.choices.length && name.startsWith(`${previous.name}_`) && !previous.otherName) {
      previous.otherName = name;
      previous.card.is_other = true;
      continue;
    }
    const { isSecret, codex } = field._meta ?? {};
    // Codex has the question in the title, and a heading in the description.
    const [header, question] = codex ? [field.description, field.title] : [field.title, field.description];
    const card: AskQuestion = {
      id: name,
      header: header ?? undefined,
      question: question ?? message,
      options: choices.length > 0 ? choices.map(toCardOption) : undefined,
      multi_select: field.type === 'array',
      is_secret: isSecret ?? codex?.isSecret,
      is_other: choices.length === 0,
      is_optional: isOptionalText,
    };
    questions.push({ name, card, choices });
  }
  return questions.some(({ choices, card }) => choices.length > 0 || card.is_secret) ? questions : undefined;
}

function toCardOption({ title, description }: Question['choices'][number]) {
  return { label: title, description: description ?? undefined };
}

function fillIn(questions: readonly Question[], answers: readonly AskAnswer[]): Content {
  const content = new Map<string, ElicitationContentValue>();
  for (const [index, { name, card, choices, otherName }] of questions.entries()) {
    const labels = (answers.find(({ id }) => id === name) ?? answers[index])?.labels ?? [];
    const chosen = choices.filter(({ title }) => labels.includes(title)).map((choice) => choice.const);
    const typed = labels.find((label) => !choices.some(({ title }) => title === label));
    if (chosen[0] !== undefined) content.set(name, card.multi_select ? chosen : chosen[0]);
    if (typed !== undefined && card.is_other) content.set(otherName ?? name, typed);
  }
  return Object.fromEntries(content);
}
