import { fieldsOf, parseJson } from '../../../common/values.ts';

/** The library's own code for a connection that has ended. */
const CONNECTION_CLOSED = -32_000;

/**
 * Adds an error to each stream that answers one request, for which the library would wait until its time is up when the
 * stream breaks off. Behind a whole answer nobody hears it. Where events have ids, the library asks for the rest.
 */
export const endBrokenAnswers: typeof fetch = async (address, request) => {
  const response = await fetch(address, request);
  const { id } = fieldsOf(parseJson(String(request?.body)));
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream');
  if (id === undefined || !isStream || !response.body) return response;

  const error = { code: CONNECTION_CLOSED, message: 'The connection broke off before the answer was whole' };
  const lastEvent = Buffer.from(`\n\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, error })}\n\n`);
  const reader = response.body.getReader();
  let hasIds = false;
  const stream = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const { value } = await reader.read();
        hasIds ||= value !== undefined && /^id:/m.test(Buffer.from(value).toString('latin1'));
        if (value) return controller.enqueue(value);
      } catch (cause) {
        if (hasIds) throw cause;
      }
      if (!hasIds) controller.enqueue(lastEvent);
      controller.close();
    },
    cancel: (reason) => reader.cancel(reason),
  });
  return new Response(stream, response);
};
