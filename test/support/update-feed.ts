/*
 * Serves an update manifest and its installer over local HTTP, so that a test can steer a download
 * and inspect it. Each request is recorded first, then gets the next scripted answer for its name,
 * or else the content in `files`. Both are read anew per request, so a test can change them while
 * the server runs.
 */
import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { resolveCdnChannelFile } from '../../src/main/services/updates/manifest.ts';
import { t } from './english.ts';
import { startServer } from './site.ts';

export const MANIFEST_NAME = resolveCdnChannelFile();
export const INSTALLER_NAME = 'App-2.3.0-linux.deb';
/**
 * The bytes count from 0 to 250 over and over, so byte 1000 is 247. A part resumed a few bytes off
 * would change the digest.
 */
export const INSTALLER = Buffer.from(Array.from({ length: 5000 }, (_, index) => index % 251));
export const INSTALLER_DIGEST = createHash('sha512').update(INSTALLER).digest('base64');

export type FeedAnswer = (response: ServerResponse, request: IncomingMessage) => void;
export type UpdateFeed = Awaited<ReturnType<typeof startUpdateFeed>>;

export function describeRelease(version: string, file: object = {}): string {
  // `file` is spread last, so a test can replace the size or digest with a wrong one.
  const files = [{ url: INSTALLER_NAME, size: INSTALLER.length, sha512: INSTALLER_DIGEST, ...file }];
  return JSON.stringify({ version, files, releaseDate: '2025-01-01T00:00:00.000Z', releaseNotes: 'Now **faster**' });
}

export const answerWith =
  (status: number, headers = {}, body?: string | Buffer): FeedAnswer =>
  (response) =>
    void response.writeHead(status, headers).end(body);

/** Sends the installer's first 1000 bytes, and then nothing. */
export const stall: FeedAnswer = (response) =>
  void response.writeHead(200, { 'Content-Length': INSTALLER.length }).write(INSTALLER.subarray(0, 1000));

/** A feed that offers 2.3.0, until a test puts something else into `files`. */
export async function startUpdateFeed() {
  const files: Record<string, string | Buffer> = {
    [MANIFEST_NAME]: describeRelease('2.3.0'),
    [INSTALLER_NAME]: INSTALLER,
  };
  const scripted = new Map<string, FeedAnswer[]>();
  const requests: { name: string; range?: string; response: ServerResponse }[] = [];

  const server = await startServer((request, response) => {
    const name = request.url?.replace('/updates/', '') ?? '';
    const { range } = request.headers;
    requests.push({ name, range, response });
    const answer = scripted.get(name)?.shift();
    if (answer) return answer(response, request);
    const content = files[name];
    // Compared with undefined, so an empty text is still served as an empty file.
    if (content === undefined) return answerWith(404)(response, request);
    const body = typeof content === 'string' ? Buffer.from(content) : content;
    // Only the start of a range counts: `bytes=1000-` on the 5000 bytes gives `bytes
    // 1000-4999/5000` and a length of 4000. Without a range it is 0, and the whole body goes out.
    const first = Number(/\d+/.exec(range ?? '') ?? 0);
    const part = range && { 'Content-Range': `bytes ${first}-${body.length - 1}/${body.length}` };
    response.writeHead(range ? 206 : 200, { ...part, 'Content-Length': body.length - first }).end(body.subarray(first));
  });
  const feedUrl = `http://127.0.0.1:${server.port}/updates`;

  return {
    files,
    feedUrl,
    channel: { feedUrl, fetch, t },
    env: { ORVEL_REZU_UPDATE_TEST: '1', ORVEL_REZU_UPDATE_FEED_URL: feedUrl },
    /** The next requests for this file get these answers, one each. */
    script: (name: string, ...answers: FeedAnswer[]) => void scripted.set(name, answers),
    listRequests: (name?: string) => requests.filter((request) => !name || request.name === name),
    [Symbol.dispose]: server.stop,
  };
}
