import type { SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import { createRetryReader } from './retries.ts';

/** Gemini tells only as a piece of its reply that it has changed its mode, as after "Allow for this session". */
const SPOKEN_MODE = /^\[MODE_UPDATE\] (\w+)$/;

const MODE_UPDATES = ['current_mode_update', 'config_option_update'];

const toolAnswerSchema = z.object({
  result: z
    .object({
      content: z.array(
        z.discriminatedUnion('type', [
          z.object({ type: z.literal('text'), text: z.string() }),
          z.object({ type: z.enum(['image', 'audio']), data: z.string(), mimeType: z.string() }),
          z.object({ type: z.literal('resource_link'), name: z.string(), uri: z.string() }),
          z.object({ type: z.literal('resource'), resource: z.object({ uri: z.string(), text: z.string() }) }),
        ]),
      ),
    })
    .nullable(),
  error: z.object({ message: z.string() }).nullable(),
});

/** Puts what one session's agent tells in its own way into the words of the protocol, or of kestrix. */
export function createTranslator(redact: (text: string) => string) {
  const readRetry = createRetryReader(redact);
  let wasJustGranted = false;

  function translate(update: SessionUpdate): SessionUpdate | undefined {
    if (update.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text') {
      const currentModeId = SPOKEN_MODE.exec(update.content.text)?.[1];
      // Gemini's model could write the same words, and from the next start on would run unasked what it likes. But
      // between a "yes" and the result of that step no model speaks.
      if (currentModeId) return wasJustGranted ? { sessionUpdate: 'current_mode_update', currentModeId } : undefined;
    }
    wasJustGranted &&= MODE_UPDATES.includes(update.sessionUpdate);
    if (update.sessionUpdate === 'session_info_update') return readRetry(update._meta) ?? update;
    return 'toolCallId' in update ? translateCall(update) : update;
  }

  function noteAnswer(isGranted: boolean): void {
    wasJustGranted = isGranted;
  }

  return { translate, noteAnswer, /** Whether a mode told now comes from a "yes". */ followsYes: () => wasJustGranted };
}

export function translateCall<Call extends ToolCallUpdate>(call: Call): Call {
  return withTellingTitle(withToolAnswer(call));
}

/** Qwen's title for a call of an MCP tool is its arguments, so a request would not say what it is for. */
function withTellingTitle<Call extends ToolCallUpdate>(call: Call): Call {
  const name = call._meta?.toolName;
  return typeof name === 'string' && call.title?.startsWith('{') ? { ...call, title: name } : call;
}

/** Codex gives what an MCP tool answered only as it is, pictures included. */
function withToolAnswer<Call extends ToolCallUpdate>(call: Call): Call {
  if (call.content?.length) return call;
  const { result, error } = toolAnswerSchema.safeParse(call.rawOutput).data ?? {};
  const blocks = error ? [{ type: 'text' as const, text: error.message }] : (result?.content ?? []);
  if (blocks.length === 0) return call;
  return { ...call, content: blocks.map((content) => ({ type: 'content', content })), rawOutput: undefined };
}
