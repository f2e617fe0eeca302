/*
 * Imitates two speech services on one local port, for uploads over HTTP and for live streams over
 * WebSocket. A path with "/listen" selects the Deepgram format, any other the OpenAI one. All
 * audio that gets past the checks is recorded in `heard`. For streams, `startSpeechStub` turns
 * chunks into words through `hear`, and the two play functions wrap these in each service's
 * messages. The switches on the returned object are read while it runs, so a test can change them
 * between requests.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';

export const SPEECH_KEY = 'speech-key-0123456789';
export const SPOKEN_WORDS = ['the', 'quick', 'brown', 'fox'];

/** What these models hear in silence, and where they are told the wrong language. */
const INVENTED_WORDS = 'Thanks for watching!';
/**
 * 26,214,400 bytes; a file of exactly this size is still accepted.
 */
const MAX_OPENAI_UPLOAD_BYTES = 25 * 1024 * 1024;

/**
 * Stands in for OpenAI and Deepgram, and refuses what they refuse. It hears one more of `SPOKEN_WORDS` in each chunk of
 * audio, and silence after the last.
 */
export async function startSpeechStub() {
  /** The audio of each stream and upload, with how it was asked for. */
  const heard: { kind: 'stream' | 'upload'; request: string; audio: Buffer }[] = [];
  const stub = {
    heard,
    hasStreams: true,
    takesUploads: true,
    /** Models that are switched off. */
    retired: /^$/,
    breakAfterChunks: Number.POSITIVE_INFINITY,
  };
  // Both schemes are accepted, whichever service is addressed. A missing header counts as an empty
  // one and is refused.
  const isAllowed = (authorization = '') => [`Bearer ${SPEECH_KEY}`, `Token ${SPEECH_KEY}`].includes(authorization);

  const server = createServer(async (request, response) => {
    const { url = '', headers } = request;
    const body = Buffer.concat(await request.toArray());
    if (!isAllowed(headers.authorization)) {
      return response.writeHead(401).end(JSON.stringify({ error: { message: `Wrong key: ${headers.authorization}` } }));
    }
    if (!stub.takesUploads) return response.writeHead(503).end();
    const text = `uploaded ${SPOKEN_WORDS.join(' ')}`;
    // Deepgram uploads carry the bare audio as their body, so it is recorded without any parsing.
    if (url.includes('/listen')) {
      stub.heard.push({ kind: 'upload', request: url, audio: body });
      return response.end(JSON.stringify({ results: { channels: [{ alternatives: [{ transcript: text }] }] } }));
    }
    // `Response` serves as the multipart parser here. It needs the original content type, which
    // holds the boundary between the parts.
    const form = await new Response(body, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData();
    const file = form.get('file');
    const model = String(form.get('model'));
    const refuse = (status: number, message: string, code?: string) =>
      response.writeHead(status).end(JSON.stringify({ error: { code, message } }));
    if (!(file instanceof File)) return refuse(400, 'No file');
    if (file.size > MAX_OPENAI_UPLOAD_BYTES) return refuse(413, 'Maximum content size limit exceeded');
    if (stub.retired.test(model)) return refuse(404, `The model '${model}' does not exist`, 'model_not_found');
    // The two parameters exclude each other by model: "gpt-transcribe" is refused when it sends
    // `language`, every other model when it sends `languages[]`.
    if (form.has(model === 'gpt-transcribe' ? 'language' : 'languages[]')) return refuse(400, 'Unknown parameter');
    stub.heard.push({
      kind: 'upload',
      request: `${file.name} ${model} ${form.get('languages[]') ?? form.get('language')}`,
      audio: Buffer.from(await file.arrayBuffer()),
    });
    return response.end(JSON.stringify({ text }));
  });

  const sockets = new WebSocketServer({
    server,
    // The key is checked during the handshake, so a refused client never gets a socket. With
    // streams off the status is 404, even for a right key.
    verifyClient: ({ req }, answer) =>
      answer(stub.hasStreams && isAllowed(req.headers.authorization), stub.hasStreams ? 401 : 404),
  });
  sockets.on('connection', (socket, { url = '' }) => {
    const stream = { kind: 'stream' as const, request: url, audio: Buffer.alloc(0) };
    // Recorded before any audio arrives; `hear` then extends this same entry, so a test can watch
    // it grow.
    stub.heard.push(stream);
    let chunkCount = 0;
    // Chunks 1 to 4 give "the" to "fox", and later ones an empty string. The size of a chunk plays
    // no part.
    const hear = (audio: Buffer): string => {
      stream.audio = Buffer.concat([stream.audio, audio]);
      // With a limit of 2 the second chunk is still recorded, and then the connection is cut
      // without a closing handshake.
      if (++chunkCount >= stub.breakAfterChunks) socket.terminate();
      // "multi" is Spanish and English there.
      return /nova-2.*language=multi/.test(url) ? INVENTED_WORDS : (SPOKEN_WORDS[chunkCount - 1] ?? '');
    };
    if (url.includes('/listen')) playDeepgram(socket, hear);
    else playOpenAi(socket, hear, stub.retired);
  });

  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const url = `http://127.0.0.1:${typeof address === 'object' && address?.port}/v1`;
  return Object.assign(stub, {
    url,
    env: { KESTCORE_OPENAI_API_URL: url, KESTCORE_DEEPGRAM_API_URL: url },
    stop(): void {
      // Sockets upgraded to WebSocket are not among those that `closeAllConnections` ends, so they
      // are cut one by one.
      for (const socket of sockets.clients) socket.terminate();
      server.close().closeAllConnections();
    },
  });
}

/**
 * Each binary message is answered with an interim result holding the whole transcript so far, not
 * just the new word. The first text message, whatever it says, brings the final result and a
 * normal close.
 */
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
function playOpenAi(socket: WebSocket, hear: (audio: Buffer) => string, retired: RegExp): void {
  const tell = (type: string, fields = {}) => socket.send(JSON.stringify({ type, ...fields }));
  const transcription = 'conversation.item.input_audio_transcription';
  const words: string[] = [];
  /** The last utterance: whoever takes it when it is not being spoken gets words that nobody said. */
  let last: 'unheard' | 'spoken' | 'taken' = 'unheard';
  socket.on('message', (data) => {
    const { type, audio, session } = JSON.parse(String(data));
    if (type === 'session.update') {
      // An update that names no model is accepted as it is.
      const { model } = session.audio?.input.transcription ?? {};
      if (model && retired.test(model)) tell('error', { error: { code: 'model_not_found', message: 'Switched off' } });
      else tell('session.updated');
    }
    if (type === 'input_audio_buffer.append') {
      const word = hear(Buffer.from(audio, 'base64'));
      // The first chunk opens and commits the first utterance at once; its words follow as deltas.
      if (words.length === 0) {
        tell('input_audio_buffer.speech_started', { item_id: 'first' });
        tell('input_audio_buffer.committed', { item_id: 'first' });
      }
      // `push` returns the new length, so each word but the first gets a leading space: "the", "
      // quick" and so on join up to a sentence.
      if (word) tell(`${transcription}.delta`, { item_id: 'first', delta: words.push(word) > 1 ? ` ${word}` : word });
      // "fox" starts the last utterance, and the next chunk, which is silent, commits it. A client
      // that commits in between takes it itself.
      if (word === SPOKEN_WORDS.at(-1)) {
        tell('input_audio_buffer.speech_started', { item_id: 'last' });
        last = 'spoken';
      } else if (last === 'spoken') {
        tell('input_audio_buffer.committed', { item_id: 'last' });
        last = 'taken';
      }
    }
    if (type === 'input_audio_buffer.commit') {
      // Committing before "fox" was heard, or after the last utterance was taken, adds the
      // invented words as its text.
      if (last !== 'spoken') words.push(INVENTED_WORDS);
      tell('input_audio_buffer.committed', { item_id: 'last' });
      last = 'taken';
    }
    if (type === 'input_audio_buffer.clear') {
      tell('input_audio_buffer.cleared');
      // If "fox" was taken as the last utterance, the first one is "the quick brown". If nothing
      // was taken, the first holds all the words.
      const count = last === 'taken' ? words.length - 1 : words.length;
      if (last === 'taken') tell(`${transcription}.completed`, { item_id: 'last', transcript: words.at(-1) });
      tell(`${transcription}.completed`, { item_id: 'first', transcript: words.slice(0, count).join(' ') });
    }
  });
}
