/**
 * The lines of a protocol, which only "\n" ends. Node's `readline` also ends one at U+2028, which is in texts that are
 * copied from Word or a page, and half a message would be waited for without end.
 */
export async function* readLines(chunks: AsyncIterable<string>): AsyncGenerator<string> {
  let unfinished = '';
  for await (const chunk of chunks) {
    const lines = chunk.split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop() ?? '';
    yield* lines;
  }
  if (unfinished) yield unfinished;
}
