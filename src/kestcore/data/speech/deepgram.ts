import { z } from 'zod';
import { STT_SAMPLE_RATE } from '../../../common/records/speech.ts';
import type { SpeechProvider } from './contract.ts';

const NORMAL_CLOSURE = 1000;

const channelSchema = z.object({ alternatives: z.array(z.object({ transcript: z.string() })) });
const answerSchema = z.object({ results: z.object({ channels: z.array(channelSchema) }) });
const resultSchema = z.object({
  type: z.literal('Results'),
  is_final: z.boolean().default(false),
  channel: channelSchema,
});

export const deepgram: SpeechProvider = {
  authorize: (key) => ({ authorization: `Token ${key}` }),

  describeUpload({ baseUrl, model, language }, audio) {
    const query = new URLSearchParams({
      model,
      smart_format: 'true',
      ...(language ? { language } : { detect_language: 'true' }),
    });
    return { url: `${baseUrl}/listen?${query}`, body: audio };
  },

  readTranscript: (answer) => answerSchema.safeParse(answer).data?.results.channels[0]?.alternatives[0]?.transcript,

  getLiveUrl({ baseUrl, model, language }) {
    const query = new URLSearchParams({
      model,
      // A stream has no detection of the language; "multi" is the nearest thing.
      language: language || 'multi',
      encoding: 'linear16',
      sample_rate: String(STT_SAMPLE_RATE),
      channels: '1',
      interim_results: 'true',
      smart_format: 'true',
    });
    return `${baseUrl}/listen?${query}`;
  },

  beginDialogue(_access, send, listener) {
    let isFinishing = false;
    return {
      opened: listener.ready,
      audio: send,
      received(message) {
        const result = resultSchema.safeParse(message).data;
        if (result) listener[result.is_final ? 'final' : 'partial'](result.channel.alternatives[0]?.transcript ?? '');
      },
      finish() {
        isFinishing = true;
        send({ type: 'CloseStream' });
      },
      closed(code) {
        if (isFinishing && code === NORMAL_CLOSURE) listener.done();
      },
    };
  },
};
