import { z } from 'zod';
import { STT_SAMPLE_RATE } from '../../../common/records/speech.ts';
import type { SpeechAccess, SpeechProvider } from './contract.ts';

/** Names the question whose answer, even a refusal, comes after all that is said of the last words. */
const LAST_QUESTION = 'end-of-speech';

const answerSchema = z.object({ text: z.string() });
const eventSchema = z.object({
  type: z.string(),
  item_id: z.string().default(''),
  delta: z.string().default(''),
  transcript: z.string().default(''),
  error: z
    .object({ code: z.string().nullish(), message: z.string().nullish(), event_id: z.string().nullish() })
    .nullish(),
});

export const openai: SpeechProvider = {
  authorize: (key): Record<string, string> => (key ? { authorization: `Bearer ${key}` } : {}),

  describeUpload(access, audio) {
    const body = new FormData();
    body.set('file', audio);
    for (const [name, value] of Object.entries(describeTranscription(access))) {
      if (typeof value === 'string') body.set(name, value);
      else for (const one of value) body.append(`${name}[]`, one);
    }
    return { url: `${access.baseUrl}/audio/transcriptions`, body };
  },

  readTranscript: (answer) => answerSchema.safeParse(answer).data?.text,

  getLiveUrl: ({ baseUrl }) => `${baseUrl}/realtime?intent=transcription`,

  beginDialogue(access, send, listener) {
    /** In the order in which they were spoken, which is not always that in which they are transcribed. */
    const utterances = new Map<string, { text: string; isComplete: boolean }>();
    let isAllCommitted = false;
    /** Words that the service has heard and not taken yet. */
    let isInSpeech = false;
    let isFinishing = false;

    function tell(): void {
      for (const [id, { text, isComplete }] of utterances) {
        if (!isComplete) break;
        utterances.delete(id);
        listener.final(text);
      }
      const unfinished = [...utterances.values()].flatMap(({ text }) => text || []).join(' ');
      if (unfinished) listener.partial(unfinished);
      if (isAllCommitted && utterances.size === 0) listener.done();
    }

    function received(message: unknown): void {
      const event = eventSchema.safeParse(message).data;
      if (!event) return;
      const { item_id, error } = event;
      const soFar = utterances.get(item_id)?.text ?? '';
      switch (event.type) {
        case 'session.updated':
          if (isFinishing) takeRest();
          else listener.ready();
          break;
        case 'input_audio_buffer.speech_started':
          isInSpeech = true;
          break;
        case 'input_audio_buffer.committed':
          isInSpeech = false;
          utterances.set(item_id, { text: soFar, isComplete: false });
          break;
        case 'conversation.item.input_audio_transcription.delta':
          utterances.set(item_id, { text: soFar + event.delta, isComplete: false });
          break;
        case 'conversation.item.input_audio_transcription.completed':
          utterances.set(item_id, { text: event.transcript, isComplete: true });
          break;
        case 'input_audio_buffer.cleared':
          isAllCommitted = true;
          break;
        case 'conversation.item.input_audio_transcription.failed':
        case 'error':
          if (error?.event_id === LAST_QUESTION) takeRest();
          // The provider commits by itself at each pause, so our last commit may find nothing.
          else if (error?.code !== 'input_audio_buffer_commit_empty') listener.failed(error?.message ?? event.type);
      }
      tell();
    }

    function takeRest(): void {
      // For silence, these models make up words.
      if (isInSpeech) send({ type: 'input_audio_buffer.commit' });
      // The answer to this comes after that of the commit, and so tells that every utterance is known.
      send({ type: 'input_audio_buffer.clear' });
    }

    return {
      received,
      opened() {
        const input = {
          format: { type: 'audio/pcm', rate: STT_SAMPLE_RATE },
          transcription: describeTranscription(access),
          turn_detection: { type: 'server_vad' },
        };
        send({ type: 'session.update', session: { type: 'transcription', audio: { input } } });
      },
      audio: (pcm) => send({ type: 'input_audio_buffer.append', audio: pcm.toString('base64') }),
      finish() {
        isFinishing = true;
        send({ type: 'session.update', event_id: LAST_QUESTION, session: { type: 'transcription' } });
      },
    };
  },
};

function describeTranscription({ model, language, prompt }: SpeechAccess): Record<string, string | string[]> {
  // OpenAI takes languages without their region.
  const code = language.replace(/-.*/, '');
  const isNewer = /^gpt-(live-)?transcribe/.test(model);
  return { model, ...(code && (isNewer ? { languages: [code] } : { language: code })), ...(prompt && { prompt }) };
}
