import { STT_STREAM_PATH } from '../../../common/records/speech.ts';
import { RawAnswer, type Route, route, sendJson } from '../../base/http/route.ts';
import { socketRoute } from '../../base/http/socket.ts';
import type { SpeechService } from './service.ts';

const load = () => import('./transcription.ts');

export function speechRoutes(speech: SpeechService): Route[] {
  return [
    route('POST', '/api/stt', {}, async ({ request, signal }) => {
      const text = await (await load()).transcribeUpload(speech, request, signal);
      return new RawAnswer((response) => sendJson(response, 200, { success: true, data: { text } }));
    }),
    socketRoute(STT_STREAM_PATH, (client) => {
      // The first frame must not come before its listener.
      client.pause();
      load()
        .then(({ relayStream }) => relayStream(speech, client))
        .catch((error: unknown) => {
          console.error('[speech] A stream could not be relayed:', error);
          client.terminate();
        })
        .finally(() => client.resume());
    }),
  ];
}
