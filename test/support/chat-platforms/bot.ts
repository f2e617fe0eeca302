import { globSync, statSync } from 'node:fs';
import type { ApiPairingRequest, ApiPluginStatus } from '../../../src/common/api/channel-mappers.ts';
import { startTestBackend } from '../backend.ts';
import { listConversations } from '../conversations.ts';
import { registerScriptedAgent } from '../scripted-conversation.ts';
import { createTemporaryFolder } from '../temporary-folder.ts';
import { waitFor } from '../wait-for.ts';
import { PROTOCOLS } from './protocols.ts';
import { type Protocol, SECRET, startStandIn } from './stand-in.ts';

/** The real backend and the platform's real client, before a stand-in of the platform. */
export async function startBot(plugin_id: string, protocol: Protocol) {
  const folder = createTemporaryFolder();
  const standIn = await startStandIn(plugin_id, protocol);
  const start = () => startTestBackend({ dataDir: folder.path, env: standIn.env });
  let backend = await start();
  let output = '';
  const call = <Answer>(method: string, path: string, body?: object) =>
    backend.call<Answer>(method, `/api/channel/${path}`, body);
  const { assistant } = await registerScriptedAgent(backend);
  await call('PUT', `settings/${plugin_id}/assistant`, { assistant_id: assistant.id });

  const readStatus = async () =>
    (await call<ApiPluginStatus[]>('GET', 'plugins')).find(({ type }) => type === plugin_id);
  const waitForStatus = (wanted: string) =>
    waitFor(`the status ${wanted}`, async () => (await readStatus())?.status === wanted);
  const enable = (secret = SECRET) =>
    call('POST', 'plugins/enable', { plugin_id, config: { credentials: protocol.toCredentials(secret) } });

  async function pair(user = 42): Promise<void> {
    standIn.write({ user, text: '/start' });
    const { code } = await waitFor('the code', async () => (await call<ApiPairingRequest[]>('GET', 'pairings'))[0]);
    await standIn.waitForText(new RegExp(code));
    const sentBefore = standIn.sent.length;
    await call('POST', 'pairings/approve', { code });
    // The answer does not wait for the notice, and one to somebody else may have been sent before.
    await waitFor('the approval', () => standIn.sent.slice(sentBefore).some((text) => text.includes('approved')));
  }

  /** The backend learns a little later than we that its message has arrived, but before it has answered this often. */
  async function readMessage(pattern: RegExp): Promise<void> {
    await standIn.waitForText(pattern);
    for (let calls = 0; calls < 5; calls += 1) await readStatus();
  }

  async function crash(): Promise<void> {
    await backend.stop('SIGKILL');
    output += backend.getOutput();
    backend = await start();
    await waitForStatus('connected');
  }

  return {
    ...standIn,
    call,
    readStatus,
    waitForStatus,
    enable,
    pair,
    readMessage,
    crash,
    getBackend: () => backend,
    listConversations: async () => (await listConversations(backend)).items,
    findFiles: (pattern: string) => globSync(`${folder.path}/**/${pattern}`).filter((path) => statSync(path).isFile()),
    getOutput: () => output + backend.getOutput(),
    async [Symbol.asyncDispose]() {
      await backend.stop();
      standIn[Symbol.dispose]();
      folder.remove();
    },
  };
}

export async function startPairedBot() {
  const bot = await startBot('telegram', PROTOCOLS.telegram);
  await bot.enable();
  await bot.pair();
  return bot;
}
