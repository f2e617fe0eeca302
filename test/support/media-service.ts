/*
 * Plays an image and video generation service over HTTP and draws the pictures that it answers
 * with. Each request passes the key check first; a POST is then recorded, held, perhaps
 * intercepted or rate limited, and at last checked for faults before it gets a result. The handler
 * reads `state` anew for each request, so a test can change the behaviour midway. `profile` gives
 * the settings that lead a client here.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { crc32, deflateSync } from 'node:zlib';
import { getMediaPreset } from '../../src/common/media-presets.ts';
import type { MediaKind, MediaProfileDraft } from '../../src/common/records/media.ts';
import { startServer } from './site.ts';

/**
 * The handler answers any other key with 401, and `profile` fills this one in.
 */
export const MEDIA_KEY = 'sk-media-0123456789abcdef';
/** The head of an MP4 file: enough to be taken for one, not to be played. */
export const VIDEO_HEAD = Buffer.from('\0\0\0\x18ftypisom\0\0\0\0isomavc1', 'latin1');

/**
 * A POST as it came in. `text` is the body read as UTF-8, so the bytes of an uploaded picture do
 * not survive in it.
 */
export interface MediaOrder {
  path: string;
  type: string;
  text: string;
}

export type MediaService = Awaited<ReturnType<typeof startMediaService>>;

/** By the models' names: the fewest and the most pixels, and the longest side. Other models take any size. */
const SIZES: [RegExp, number, number, number][] = [
  [/^gpt-image-2/, 655_360, 8_294_400, 3840],
  [/seedream-4-0/, 921_600, 16_777_216, Infinity],
  [/seedream-4-5/, 3_686_400, 16_777_216, Infinity],
  [/seedream-5-0/, 3_686_400, 10_404_496, Infinity],
];
const OPENAI_FIELDS = ['model', 'prompt', 'size', 'n', 'quality', 'background', 'output_format'];

/**
 * An image and a video service on loopback, which refuses what the real ones refuse: as OpenAI below `baseUrl`, as Ark
 * below `arkUrl`. A test steers it through `state`.
 */
export async function startMediaService() {
  const orders: MediaOrder[] = [];
  const state: {
    taskStatus: string;
    polls: number;
    video: Uint8Array;
    /** Orders are answered when it settles. */
    hold?: Promise<unknown>;
    /** So many orders are answered with 429 before one is taken. */
    ordersOverLimit: number;
    /** The links of results are no longer good. */
    areLinksExpired: boolean;
    /** Takes the place of the ordinary answer when it gives true. */
    intercept?(request: IncomingMessage, response: ServerResponse): boolean;
  } = { taskStatus: 'running', polls: 0, video: VIDEO_HEAD, ordersOverLimit: 0, areLinksExpired: false };

  const server = await startServer(async (request, response) => {
    const path = request.url ?? '';
    const type = request.headers['content-type'] ?? '';
    const bytes = await buffer(request);
    const answer = (body: unknown, status = 200, headers = {}) =>
      response.writeHead(status, headers).end(JSON.stringify(body));
    const refuse = (message: string, status = 400, headers = {}) => answer({ error: { message } }, status, headers);
    const key = request.headers.authorization?.replace('Bearer ', '');
    // Comes before the recording, so `orders` has no request with a wrong key. It also covers the
    // download of a finished video.
    if (key !== MEDIA_KEY) return refuse(`Incorrect API key: ${key}`, 401);
    // `push` gives the new length: the first order is number 1, and 0 marks a request that is no
    // order.
    const number = request.method === 'POST' ? orders.push({ path, type, text: bytes.toString() }) : 0;
    // The order is already recorded, so a test can see it while its answer is held back.
    if (number) await state.hold;
    // Sees GET requests too. When it gives true, it must have taken care of the response itself.
    if (state.intercept?.(request, response)) return;
    // With a limit of 2, the first two orders get 429 and the third goes through. The refused ones
    // stay in `orders`, so the third is still number 3.
    if (number && state.ordersOverLimit > 0) {
      state.ordersOverLimit -= 1;
      return refuse('Rate limit reached. Please try again in 1s.', 429, { 'retry-after': '1' });
    }

    if (path === '/v1/models') return answer({ data: [{ id: 'painter' }, { id: 'director' }] });
    if (path === '/video')
      return state.areLinksExpired ? refuse('Request has expired', 403) : response.end(state.video);
    // Any other GET counts as a poll, whatever task it names. The link is there in every status,
    // so a client has to go by `status`.
    if (request.method === 'GET') {
      state.polls += 1;
      return answer({ status: state.taskStatus, content: { video_url: `http://127.0.0.1:${server.port}/video` } });
    }
    // The content type carries the boundary that the form parser needs. Of several fields with one
    // name only the last is kept, which is enough for checking names.
    const isForm = type.startsWith('multipart/form-data');
    const fields = isForm
      ? Object.fromEntries(await new Response(bytes, { headers: { 'content-type': type } }).formData())
      : JSON.parse(bytes.toString());
    const wrong = findFault(path, fields, isForm);
    if (wrong) return refuse(wrong, wrong.startsWith('Invalid URL') ? 404 : 400);
    if (path.endsWith('/tasks')) return answer({ id: `task-${number}` });
    // The picture has this size whatever was ordered. The order's number sets the shade, so that
    // successive results differ.
    return answer({ data: [{ b64_json: createPng(640, 480, number).toString('base64') }] });
  });
  const origin = `http://127.0.0.1:${server.port}`;
  const [baseUrl, arkUrl] = [`${origin}/v1`, `${origin}/api/v3`];

  // The model's name picks the platform: one with "seedream" or "seedance" gets `arkUrl`, any
  // other `baseUrl`. The address and key are spread after the preset and so override its own.
  function profile(kind: MediaKind, model = kind === 'image' ? 'painter' : 'director'): MediaProfileDraft {
    const platform = /seed(ream|ance)/.test(model) ? 'ark' : 'compatible';
    const access = { baseUrl: platform === 'ark' ? arkUrl : baseUrl, apiKey: MEDIA_KEY };
    return { ...getMediaPreset(kind, platform), ...access, platform, kind, model, name: model, enabled: true };
  }

  return { ...server, baseUrl, arkUrl, orders, state, profile };
}

/** What the real service would say against an order. */
function findFault(path: string, fields: Record<string, unknown>, isForm: boolean): string | undefined {
  const model = String(fields.model);
  // Video tasks are checked for roles only, not for size or unknown fields.
  if (path.endsWith('/contents/generations/tasks')) return findFaultyRole(model, fields.content);
  const isOpenAi = path.startsWith('/v1/');
  // A form is taken at the edits path alone, and JSON only where the path ends in generations.
  if (isForm ? path !== '/v1/images/edits' : !path.endsWith('/images/generations')) return `Invalid URL (POST ${path})`;
  const unknown = Object.keys(fields).find(
    (name) => !(isForm ? [...OPENAI_FIELDS, 'image', 'image[]'] : OPENAI_FIELDS).includes(name),
  );
  if (isOpenAi && unknown) return `Unknown parameter: '${unknown}'.`;

  const [, fewest, most, longest] = SIZES.find(([names]) => names.test(model)) ?? [];
  // '1536x1024' gives 1536 and 1024. A size without numbers, such as 'auto', gives NaN, which
  // fails every comparison below and so passes as faultless.
  const [width = 0, height = 0] = String(fields.size).split('x').map(Number);
  if (!fewest || !most || !longest) return undefined;
  if (isOpenAi && (width % 16 || height % 16)) return `Invalid size '${fields.size}'. It must be divisible by 16.`;
  // For gpt-image-2, 3856x1024 is a multiple of 16 and within the pixel limits, but is refused
  // here because 3856 exceeds 3840.
  if (Math.max(width, height) > longest) return `Invalid size '${fields.size}'. The longest edge is ${longest}.`;
  if (width * height < fewest) return `image size must be at least ${fewest} pixels`;
  return width * height > most ? `image size must be at most ${most} pixels` : undefined;
}

/**
 * Parts without a role, such as the prompt's text, do not count. A first_frame beside a
 * reference_image makes one reference among two roles, which is mixed; two references alone are
 * fine.
 */
function findFaultyRole(model: string, content: unknown): string | undefined {
  const parts: { role?: string }[] = Array.isArray(content) ? content : [];
  const roles = parts.flatMap(({ role }) => role ?? []);
  const references = roles.filter((role) => role.startsWith('reference'));
  if (references.length > 0 && /seedance-1-\d-pro/.test(model)) return 'role must be first_frame or last_frame';
  const isMixed = references.length > 0 && references.length < roles.length;
  return isMixed ? 'first/last frame content cannot be mixed with reference media content' : undefined;
}

/** A gradient, whose colour depends on `shade`. */
export function createPng(width: number, height: number, shade = 0): Buffer {
  // Each row is a zero byte, PNG's mark for an unfiltered row, and three bytes per pixel. Green
  // grows downwards, from 110 to 170 at half height. Red wraps at 256: shade 1 gives 140, shade 4
  // gives 290 and thus 34.
  const rows = Array.from({ length: height }, (_, y) =>
    Buffer.concat([Buffer.of(0), Buffer.alloc(width * 3, Buffer.of(90 + shade * 50, 110 + (120 * y) / height, 200))]),
  );
  const header = Buffer.concat([toUint32(width), toUint32(height), Buffer.of(8, 2, 0, 0, 0)]);
  // The order of the keys is the order in the file: PNG wants IHDR first and IEND last.
  const chunks = { IHDR: header, IDAT: deflateSync(Buffer.concat(rows)), IEND: Buffer.of() };
  const parts = Object.entries(chunks).flatMap(([type, data]) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    // The length counts the data alone, while the checksum also covers the chunk's type.
    return [toUint32(data.length), body, toUint32(crc32(body))];
  });
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...parts]);
}

/**
 * PNG stores its numbers with the highest byte first.
 */
function toUint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
