import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { crc32, deflateSync } from 'node:zlib';
import { getMediaPreset } from '../../src/common/media-presets.ts';
import type { MediaKind, MediaProfileDraft } from '../../src/common/records/media.ts';
import { startServer } from './site.ts';

export const MEDIA_KEY = 'sk-media-0123456789abcdef';
/** The head of an MP4 file: enough to be taken for one, not to be played. */
export const VIDEO_HEAD = Buffer.from('\0\0\0\x18ftypisom\0\0\0\0isomavc1', 'latin1');

export interface MediaOrder {
  path: string;
  type: string;
  text: string;
}

export type MediaService = Awaited<ReturnType<typeof startMediaService>>;

/** An image and a video service on loopback. A test steers it through `state`. */
export async function startMediaService() {
  const orders: MediaOrder[] = [];
  const state: {
    taskStatus: string;
    polls: number;
    video: Uint8Array;
    /** Orders are answered when it settles. */
    hold?: Promise<unknown>;
    /** Takes the place of the ordinary answer when it gives true. */
    intercept?(request: IncomingMessage, response: ServerResponse): boolean;
  } = { taskStatus: 'running', polls: 0, video: VIDEO_HEAD };

  const server = await startServer(async (request, response) => {
    const path = request.url ?? '';
    const text = (await buffer(request)).toString();
    const answer = (body: unknown, status = 200) => response.writeHead(status).end(JSON.stringify(body));
    const key = request.headers.authorization?.replace('Bearer ', '');
    if (key !== MEDIA_KEY) return answer({ error: { message: `Incorrect API key: ${key}` } }, 401);
    const number =
      request.method === 'POST' ? orders.push({ path, type: request.headers['content-type'] ?? '', text }) : 0;
    if (number) await state.hold;
    if (state.intercept?.(request, response)) return;

    if (path === '/v1/models') return answer({ data: [{ id: 'painter' }, { id: 'director' }] });
    if (path.startsWith('/v1/images/'))
      return answer({ data: [{ b64_json: createPng(640, 480, number).toString('base64') }] });
    if (path === '/video') return response.end(state.video);
    if (number) return answer({ id: `task-${number}` });
    state.polls += 1;
    return answer({ status: state.taskStatus, content: { video_url: `http://127.0.0.1:${server.port}/video` } });
  });
  const baseUrl = `http://127.0.0.1:${server.port}/v1`;

  function profile(kind: MediaKind): MediaProfileDraft {
    const model = kind === 'image' ? 'painter' : 'director';
    const own = { kind, model, name: model, baseUrl, apiKey: MEDIA_KEY, enabled: true };
    return { ...getMediaPreset(kind, 'compatible'), platform: 'compatible', ...own };
  }

  return { ...server, baseUrl, orders, state, profile };
}

/** A gradient, whose colour depends on `shade`. */
export function createPng(width: number, height: number, shade = 0): Buffer {
  const rows = Array.from({ length: height }, (_, y) =>
    Buffer.concat([Buffer.of(0), Buffer.alloc(width * 3, Buffer.of(90 + shade * 50, 110 + (120 * y) / height, 200))]),
  );
  const header = Buffer.concat([toUint32(width), toUint32(height), Buffer.of(8, 2, 0, 0, 0)]);
  const chunks = { IHDR: header, IDAT: deflateSync(Buffer.concat(rows)), IEND: Buffer.of() };
  const parts = Object.entries(chunks).flatMap(([type, data]) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    return [toUint32(data.length), body, toUint32(crc32(body))];
  });
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...parts]);
}

function toUint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
