import { once } from 'node:events';
import { createServer } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';

export const SPEECH_KEY = 'speech-key-0123456789';
export const SPOKEN_WORDS = ['the', 'quick', 'brown', 'fox'];

/** Stands in for OpenAI and Deepgram: it hears one more of `SPOKEN_WORDS` in each chunk of audio. */
export async function startSpeechStub() {
  /** The audio of each stream and upload, with how it was asked for. */
  const heard: { kind: 'stream' | 'upload'; request: string; audio: Buffer }[] = [];
  const stub = {
    heard,
    hasStreams: true,
    takesUploads: true,
    breakAfterChunks: Number.POSITIVE_INFINITY,
  };
  const isAllowed = (authorization = '') => [`Bearer ${SPEECH_KEY}`, `Token ${SPEECH_KEY}`].includes(authorization);

  const server = createServer(async (request, response) => {
    const { url = '', headers } = request;
    const body = Buffer.concat(await request.toArray());
    if (!isAllowed(headers.authorization)) {
      return response.writeHead(401).end(JSON.stringify({ error: { message: `Wrong key: ${headers.authorization}` } }));
    }
    if (!stub.takesUploads) return response.writeHead(503).end();
    const text = `uploaded ${SPOKEN_WORDS.join(' ')}`;
    if (url.includes('/listen')) {
      stub.heard.push({ kind: 'upload', request: url, audio: body });
      return response.end(JSON.stringify({ results: { channels: [{ alternatives: [{ transcript: text }] }] } }));
    }
    const form = await new Response(body, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData();
    const file = form.get('file');
    if (!(file instanceof File)) return response.writeHead(400).end();
    stub.heard.push({
      kind: 'upload',
      request: `${file.name} ${form.get('model')} ${form.get('language')}`,
      audio: Buffer.from(await file.arrayBuffer()),
    });
    return response.end(JSON.stringify({ text }));
  });

  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ req }, answer) =>
      answer(stub.hasStreams && isAllowed(req.headers.authorization), stub.hasStreams ? 401 : 404),
  });
  sockets.on('connection', (socket, { url = '' }) => {
    const stream = { kind: 'stream' as const, request: url, audio: Buffer.alloc(0) };
    stub.heard.push(stream);
    let chunkCount = 0;
    const hear = (audio: Buffer): string => {
      stream.audio = Buffer.concat([stream.audio, audio]);
      if (++chunkCount >= stub.breakAfterChunks) socket.terminate();
      return SPOKEN_WORDS[chunkCount - 1] ?? '';
    };
    (url.includes('/listen') ? playDeepgram : playOpenAi)(socket, hear);
  });

  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const url = `http://127.0.0.1:${typeof address === 'object' && address?.port}/v1`;
  return Object.assign(stub, {
    url,
    env: { KESTCORE_OPENAI_API_URL: url, KESTCORE_DEEPGRAM_API_URL: url },
    stop(): void {
      for (const socket of sockets.clients) socket.terminate();
      server.close().closeAllConnections();
    },
  });
}

function playDeepgram(socket: WebSocket, hear: (audio: Buffer) => string): void {
  let transcript = '';
  const tell = (is_final: boolean) =>
    socket.send(JSON.stringify({ type: 'Results', is_final, channel: { alternatives: [{ transcript }] } }));
  socket.on('message', (data: Buffer, isBinary) => {
    if (isBinary) transcript = `${transcript} ${hear(data)}`.trim();
    tell(!isBinary);
    if (!isBinary) socket.close(1000);
  });
}

/** Two utterances, of which the later one is transcribed first. */
function playOpenAi(socket: WebSocket, hear: (audio: Buffer) => string): void {
  const tell = (type: string, fields = {}) => socket.send(JSON.stringify({ type, ...fields }));
  const transcription = 'conversation.item.input_audio_transcription';
  const words: string[] = [];
  socket.on('message', (data) => {
    const { type, audio } = JSON.parse(String(data));
    if (type === 'session.update') tell('session.updated');
    if (type === 'input_audio_buffer.append') {
      const word = hear(Buffer.from(audio, 'base64'));
      if (words.length === 0) tell('input_audio_buffer.committed', { item_id: 'first' });
      if (word) tell(`${transcription}.delta`, { item_id: 'first', delta: words.push(word) > 1 ? ` ${word}` : word });
    }
    if (type === 'input_audio_buffer.commit') tell('input_audio_buffer.committed', { item_id: 'last' });
    if (type === 'input_audio_buffer.clear') {
      tell('input_audio_buffer.cleared');
      tell(`${transcription}.completed`, { item_id: 'last', transcript: words.slice(-1).join(' ') });
      tell(`${transcription}.completed`, { item_id: 'first', transcript: words.slice(0, -1).join(' ') });
    }
  });
}
