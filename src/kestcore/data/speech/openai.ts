import { z } from 'zod';
import { STT_SAMPLE_RATE } from '../../../common/records/speech.ts';
import type { SpeechAccess, SpeechProvider } from './contract.ts';

const answerSchema = z.object({ text: z.string() });
const eventSchema = z.object({
  type: z.string(),
  item_id: z.string().default(''),
  delta: z.string().default(''),
  transcript: z.string().default(''),
  error: z.object({ code: z.string().nullish(), message: z.string().nullish() }).nullish(),
});

export const openai: SpeechProvider = {
  authorize: (key): Record<string, string> => (key ? { authorization: `Bearer ${key}` } : {}),

  describeUpload(access, audio) {
    const body = new FormData();
    body.set('file', audio);
    for (const [name, value] of Object.entries(describeTranscription(access))) body.set(name, value);
    return { url: `${access.baseUrl}/audio/transcriptions`, body };
  },

  readTranscript: (answer) => answerSchema.safeParse(answer).data?.text,

  getLiveUrl: ({ baseUrl }) => `${baseUrl}/realtime?intent=transcription`,

  beginDialogue(access, send, listener) {
    /** In the order in which they were spoken, which is not always that in which they are transcribed. */
    const utterances = new Map<string, { text: string; isComplete: boolean }>();
    let isAllCommitted = false;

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
          listener.ready();
          break;
        case 'input_audio_buffer.committed':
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
          // The provider commits by itself at each pause, so our last commit may find nothing.
          if (error?.code !== 'input_audio_buffer_commit_empty') listener.failed(error?.message ?? event.type);
      }
      tell();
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
        send({ type: 'input_audio_buffer.commit' });
        // Its answer comes after that of the commit, and so tells that every utterance is known.
        send({ type: 'input_audio_buffer.clear' });
      },
    };
  },
};

function describeTranscription({ model, language, prompt }: SpeechAccess): Record<string, string> {
  // It takes languages without their region.
  return { model, ...(language && { language: language.replace(/-.*/, '') }), ...(prompt && { prompt }) };
}
