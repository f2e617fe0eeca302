import { fileURLToPath } from 'node:url';
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable';
import type { FilePart, ModelMessage, TextPart, ToolModelMessage, ToolResultPart } from 'ai';
import { withoutAbsent } from '../../../../common/values.ts';
import type { RequestedCall } from '../model/ask.ts';

type Output = ToolResultPart['output'];

const UNSEEN_NOTE = '[An image is attached here, but this model cannot see images]';
const REFUSED_NOTE = '[An image was attached here. You no longer get it, since a request with it was refused]';

const NO_ANSWER: ModelMessage = { role: 'assistant', content: '[No answer here]' };

export function toUserMessage(blocks: readonly ContentBlock[]): ModelMessage {
  return { role: 'user', content: blocks.flatMap(toParts) };
}

/** The files that the user attached by their path. */
export function attachedPaths(blocks: readonly ContentBlock[]): string[] {
  return blocks.flatMap((block) => (block.type === 'resource_link' ? toPath(block.uri) : []));
}

export function toToolMessage({ toolCallId, toolName }: RequestedCall, output: Output): ModelMessage {
  return { role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName, output }] };
}

/** The conversation as it is sent to a model. */
export function historyOf(messages: readonly ModelMessage[], seesImages: boolean): ModelMessage[] {
  const seen = seesImages ? messages : messages.map((message) => withoutImages(message, UNSEEN_NOTE));
  return answerOpenCalls(seen.map(withoutBlanks).filter(({ content }) => content.length > 0));
}

export function hasImages({ role, content }: ModelMessage): boolean {
  if (typeof content === 'string') return false;
  if (role === 'user') return content.some(({ type }) => type !== 'text');
  return content.some((part) => part.type === 'tool-result' && part.output.type === 'content');
}

/** Without the pictures that a provider refused. */
export const withoutRefusedImages = (message: ModelMessage) => withoutImages(message, REFUSED_NOTE);

/**
 * Without thoughts and marks. They hold a seal, which a provider breaks only for the key under which they came, and some
 * only for the same words, tools and instructions before them.
 */
export function withoutThoughts(message: ModelMessage): ModelMessage {
  if (message.role !== 'assistant' || typeof message.content === 'string') return message;
  const content = message.content
    .filter(({ type }) => type !== 'reasoning')
    .map((part) => withoutAbsent({ ...part, providerOptions: undefined }));
  return { ...message, content };
}

/**
 * Gives every call an id that all providers take: some number theirs anew in each answer, or use signs and lengths that
 * others refuse. The ids are the same each time, since a changed history costs the provider's cache.
 */
export function createCallIds(): (message: ModelMessage) => ModelMessage {
  const ids = new Map<string, string>();
  let count = 0;

  function give(toolCallId: string): string {
    count += 1;
    // Mistral wants nine letters and digits.
    const id = `call${String(count).padStart(5, '0')}`;
    ids.set(toolCallId, id);
    return id;
  }

  return (message) => {
    if (message.role === 'assistant' && typeof message.content !== 'string') {
      const content = message.content.map((part) =>
        part.type === 'tool-call' ? { ...part, toolCallId: give(part.toolCallId) } : part,
      );
      return { ...message, content };
    }
    if (message.role !== 'tool') return message;
    const content = message.content.map((part) =>
      part.type === 'tool-result' ? { ...part, toolCallId: ids.get(part.toolCallId) ?? part.toolCallId } : part,
    );
    return { ...message, content };
  };
}

/** Some models write a blank text before a call, or think and say nothing. No provider takes that back. */
function withoutBlanks(message: ModelMessage): ModelMessage {
  if (message.role !== 'assistant' || typeof message.content === 'string') return message;
  const content = message.content.filter((part) => part.type !== 'text' || part.text.trim());
  // Beside the thoughts there may be what the library keeps of the provider's greeting.
  const end = content.findLastIndex(({ type }) => type !== 'reasoning' && type !== 'custom');
  return { ...message, content: content.slice(0, end + 1) };
}

// A stop or a crash leaves calls without a result, and providers refuse a history that has one.
function answerOpenCalls(messages: readonly ModelMessage[]): ModelMessage[] {
  const complete: ModelMessage[] = [];
  const open = new Map<string, RequestedCall>();
  for (const message of messages) {
    if (message.role !== 'tool') {
      const interrupted = { type: 'error-text', value: 'This call was interrupted and may not have run' } as const;
      complete.push(...open.values().map((call) => toToolMessage(call, interrupted)));
      open.clear();
    }
    // Without an answer, the next message would belong to the work before it: Claude misses its thoughts, Mistral an
    // answer. Local servers refuse two messages of the user in a row, where the model's template wants them to alternate.
    if (message.role === 'user' && complete.length > 0 && complete.at(-1)?.role !== 'assistant') {
      complete.push(NO_ANSWER);
    }
    complete.push(message);
    for (const part of Array.isArray(message.content) ? message.content : []) {
      if (part.type === 'tool-call') open.set(part.toolCallId, part);
      if (part.type === 'tool-result') open.delete(part.toolCallId);
    }
  }
  return complete;
}

function withoutImages(message: ModelMessage, note: string): ModelMessage {
  if (message.role === 'tool') return mapOutputs(message, (output) => toPlainOutput(output, note));
  if (message.role !== 'user' || !Array.isArray(message.content)) return message;
  return { ...message, content: message.content.map((part) => (part.type === 'text' ? part : text(note))) };
}

export function mapOutputs(message: ToolModelMessage, change: (output: Output) => Output): ToolModelMessage {
  const content = message.content.map((part) =>
    part.type === 'tool-result' ? { ...part, output: change(part.output) } : part,
  );
  return { ...message, content };
}

/** What a tool said, with the note in place of each picture. */
export function toPlainOutput(output: Output, note: string): Output {
  if (output.type !== 'content') return output;
  return { type: 'text', value: output.value.map((part) => (part.type === 'text' ? part.text : note)).join('\n') };
}

function toParts(block: ContentBlock): (TextPart | FilePart)[] {
  switch (block.type) {
    case 'text':
      return [text(block.text)];
    case 'image': {
      const image: FilePart = { type: 'file', data: block.data, mediaType: block.mimeType };
      return block.uri ? [text(`Attached image: ${toPath(block.uri)}`), image] : [image];
    }
    case 'resource_link':
      return [text(`Attached file: ${toPath(block.uri)}`)];
    case 'resource': {
      const { resource } = block;
      return [text(`Attached: ${toPath(resource.uri)}${'text' in resource ? `\n${resource.text}` : ''}`)];
    }
    case 'audio':
      return [text('[A recording is attached here, which you cannot hear]')];
  }
}

function text(value: string): TextPart {
  return { type: 'text', text: value };
}

function toPath(uri: string): string {
  return uri.startsWith('file://') ? fileURLToPath(uri) : uri;
}
