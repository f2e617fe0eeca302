/*
 * Sends a prompt and reference pictures to an image model and digs the pictures out of whatever
 * JSON comes back. The platform's family decides between two request forms, which differ in path,
 * key header and body; sending, error handling and the search for pictures are shared. An answer
 * without a picture is an error, so a caller that gets a result has at least one.
 */
import { limitAnswers } from '../../../common/limited-fetch.ts';
import { familyOf } from '../../../common/models/protocols.ts';
import { isRecord } from '../../../common/values.ts';
import { type Reference, toDataUrl } from '../media-studio/media-files.ts';

export interface ImageModel {
  platform: string;
  /**
   * The request paths begin with a slash and are appended to this as they are.
   */
  baseUrl: string;
  apiKey: string;
  model: string;
}

/** In Base64, and several at once. */
const MAX_PICTURES_BYTES = 128 * 1024 * 1024;
const DATA_URL = /data:image\/[\w+.-]+;base64,([\w+/=]+)/g;

/** Asks a chat model that answers in pictures, and gives their bytes. */
export async function askForImages(model: ImageModel, prompt: string, references: Reference[], signal: AbortSignal) {
  const isGemini = familyOf(model.platform) === 'gemini';
  const { path, headers, body } = (isGemini ? toGeminiRequest : toChatRequest)(model, prompt, references);
  const response = await limitAnswers(MAX_PICTURES_BYTES)(model.baseUrl + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal,
  });
  // Read as text before the status is checked, because both errors quote it.
  const text = await response.text();
  // The key is masked before the text is cut, as a cut through the key would leave a part that no
  // longer matches. Without a key nothing is replaced, since replacing empty text would put the
  // stars between all characters.
  const excerpt = () => (model.apiKey ? text.replaceAll(model.apiKey, '***') : text).slice(0, 400);
  if (!response.ok) throw new Error(`The image model answered ${response.status}: ${excerpt()}`);
  // An answer may hold the same picture in two places; the set keeps one of each Base64 text.
  const images = new Set(findImages(JSON.parse(text)));
  if (images.size === 0) throw new Error(`The image model answered without a picture: ${excerpt()}`);
  return [...images].map((image) => Buffer.from(image, 'base64'));
}

function toChatRequest({ model, apiKey }: ImageModel, text: string, references: Reference[]) {
  const pictures = references.map((reference) => ({ type: 'image_url', image_url: { url: toDataUrl(reference) } }));
  const messages = [{ role: 'user', content: [{ type: 'text', text }, ...pictures] }];
  const headers: Record<string, string> = { authorization: `Bearer ${apiKey}` };
  return { path: '/chat/completions', headers, body: { model, messages, modalities: ['image', 'text'] } };
}

function toGeminiRequest({ model, apiKey }: ImageModel, text: string, references: Reference[]) {
  const pictures = references.map(({ mime, bytes }) => ({
    inlineData: { mimeType: mime, data: bytes.toString('base64') },
  }));
  const contents = [{ role: 'user', parts: [{ text }, ...pictures] }];
  const headers: Record<string, string> = { 'x-goog-api-key': apiKey };
  const body = { contents, generationConfig: { responseModalities: ['TEXT', 'IMAGE'] } };
  // The name is encoded to stay one segment of the path: "a/b" becomes "a%2Fb".
  return { path: `/models/${encodeURIComponent(model)}:generateContent`, headers, body };
}

/** Gateways put them in a list of their own, among the parts of the message, or into its Markdown. */
function findImages(node: unknown): string[] {
  // One text may hold several pictures, and text without a data URL gives none.
  if (typeof node === 'string') return [...node.matchAll(DATA_URL)].flatMap(([, data]) => data ?? []);
  if (Array.isArray(node)) return node.flatMap(findImages);
  if (!isRecord(node)) return [];
  // Here the Base64 stands bare, without the "data:" prefix that the pattern for texts looks for,
  // so it has to be taken before the general walk.
  if (isRecord(node.inlineData) && typeof node.inlineData.data === 'string') return [node.inlineData.data];
  return Object.values(node).flatMap(findImages);
}
