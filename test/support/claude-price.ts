import { createHash } from 'node:crypto';
import { fieldsOf, itemsOf } from '../../src/common/values.ts';

const CHARACTERS_PER_TOKEN = 3.8;
/** Claude looks so many parts back from a mark for what it has had before, and keeps nothing shorter than this. */
const REACH = 20;
const SHORTEST_KEPT = 1_024;
const [WRITE_PRICE, READ_PRICE] = [1.25, 0.1];

/**
 * What Claude takes for these requests, one after another: all tokens that were sent, and how many new ones would cost
 * the same. `read` came from its cache. The tokens are estimated from the characters.
 */
export function priceForClaude(bodies: readonly object[]): { sent: number; read: number; price: number } {
  const kept = new Set<string>();
  const total = { sent: 0, read: 0, price: 0 };
  for (const body of bodies) {
    const digest = createHash('sha256');
    let length = 0;
    const parts = partsOf(fieldsOf(body)).map((part) => {
      const text = JSON.stringify(part, (key, value) => (key === 'cache_control' ? undefined : value));
      length += text.length / CHARACTERS_PER_TOKEN;
      const isMarked = JSON.stringify(part).includes('"cache_control"');
      return { beginning: digest.update(text).copy().digest('hex'), end: length, isMarked };
    });
    const marks = parts.flatMap(({ isMarked, end }, index) => (isMarked && end >= SHORTEST_KEPT ? index : []));
    const found = marks.flatMap((mark) => parts.slice(Math.max(0, mark - REACH + 1), mark + 1));
    const read = Math.max(0, ...found.map(({ beginning, end }) => (kept.has(beginning) ? end : 0)));
    const written = Math.max(read, ...marks.map((mark) => parts[mark]?.end ?? 0));
    for (const mark of marks) kept.add(parts[mark]?.beginning ?? '');
    total.sent += length;
    total.read += read;
    total.price += read * READ_PRICE + (written - read) * WRITE_PRICE + (length - written);
  }
  return total;
}

/** The parts of a request to Claude itself, or to a gateway in OpenAI's format. */
function partsOf({ tools, system, messages }: Record<string, unknown>): unknown[] {
  const said = itemsOf(messages).flatMap((message) => {
    const { content, tool_calls, ...rest } = fieldsOf(message);
    const parts = Array.isArray(content) ? content.map((part) => ({ role: rest.role, part })) : [{ ...rest, content }];
    return [...parts, ...itemsOf(tool_calls)];
  });
  return [...itemsOf(tools), ...itemsOf(system), ...said];
}
