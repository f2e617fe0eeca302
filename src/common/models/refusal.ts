import { fieldsOf, itemsOf, parseJson } from '../values.ts';

/** Each maker has a place of its own for it. */
const PLACES = ['message', 'error', 'errors', 'detail', 'msg', 'err_msg'];

/** Why a service refused a request, out of the text or the value of its answer. Of a web page it is the title. */
export function findReason(answer: unknown): string | undefined {
  if (typeof answer === 'string') {
    const value = parseJson(answer);
    if (typeof value === 'object') return findReason(value);
    return (isPage(answer) ? /<title[^>]*>([^<]*)/i.exec(answer)?.[1] : answer)?.trim() || undefined;
  }
  const { metadata, ...fields } = fieldsOf(answer);
  // Gateways keep here what the provider behind them said.
  const passedOn = fieldsOf(metadata).raw;
  for (const part of [passedOn, ...itemsOf(answer), ...PLACES.map((name) => fields[name])]) {
    const reason = part === undefined ? undefined : findReason(part);
    if (reason) return reason;
  }
  return undefined;
}

/** No provider refuses with a web page: a company's network does, or whatever else stands before it. */
export function isPage(answer: unknown): boolean {
  return typeof answer === 'string' && /^\s*<(!doctype|html|head)/i.test(answer);
}
