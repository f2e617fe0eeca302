/**
 * What one of our tools answers to a model, as JSON. It is never a bare list: some agents also hand the JSON on as the
 * protocol's structured answer, which has to be an object, and would call the answer broken.
 */
export function toToolResult(value: object) {
  const text = JSON.stringify(Array.isArray(value) ? { items: value } : value);
  return { content: [{ type: 'text' as const, text }] };
}
