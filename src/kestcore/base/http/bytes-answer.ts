import { RawAnswer } from './route.ts';

/** Stored bytes that never change. They share the windows' origin, so a script in them must not run. */
export function bytesAnswer(bytes: Uint8Array, mediaType: string): RawAnswer {
  return new RawAnswer((response) => {
    response.writeHead(200, {
      'content-type': mediaType,
      'content-length': bytes.length,
      'cache-control': 'private, max-age=31536000, immutable',
      'content-security-policy': 'sandbox',
      'x-content-type-options': 'nosniff',
    });
    response.end(bytes);
  });
}
