import type { Session } from './session.ts';
import { callTool } from './team.ts';

/** As managed Codex does: with the settings of its command line, and the key in the variable that they name. */
export async function callModel(signal: AbortSignal): Promise<string> {
  const setting = (name: string): string =>
    JSON.parse(process.argv.find((word) => word.startsWith(`${name}=`))?.slice(name.length + 1) ?? '""');
  const response = await fetch(`${setting('model_providers.orvel.base_url')}/responses`, {
    method: 'POST',
    headers: { authorization: `Bearer ${process.env[setting('model_providers.orvel.env_key')]}` },
    body: JSON.stringify({ model: setting('model') }),
    signal,
  });
  if (!response.ok) throw new Error('The model has refused');
  return JSON.parse(await response.text()).output_text;
}

export async function paint(session: Session, prompt: string, kind = 'image'): Promise<string> {
  const { quote_id } = JSON.parse(await callTool(session, 'orvel-media', 'orvel_media_quote', { prompt, kind }));
  const { status } = JSON.parse(await callTool(session, 'orvel-media', 'orvel_media_generate', { quote_id }));
  return `The ${kind === 'video' ? kind : 'picture'} is ${status}.`;
}
