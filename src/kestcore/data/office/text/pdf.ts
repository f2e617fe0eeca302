import { extractText } from 'unpdf';

export async function readPdf(bytes: Buffer): Promise<string> {
  const { text } = await extractText(new Uint8Array(bytes));
  if (!text.some((page) => page.trim())) throw new Error('It holds no text, only pictures of its pages');
  return text.map((page, index) => `[Page ${index + 1}]\n${page}\n`).join('\n');
}
