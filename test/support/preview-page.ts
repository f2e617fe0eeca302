import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestApplication } from './application.ts';
import { createChat } from './chat.ts';
import { driveChatPage } from './chat-page.ts';
import { registerScriptedAgent } from './scripted-conversation.ts';
import { writeFiles } from './temporary-folder.ts';

/** A picture, and documents that a real office program has made. */
export function readSampleDocument(name: string): Buffer {
  return readFileSync(join(import.meta.dirname, 'documents', name));
}

/** The preview panel of the real application, reached as a person reaches it: through an agent's reply. */
export async function drivePreview(app: TestApplication) {
  const view = driveChatPage(app);
  const { assistant } = await registerScriptedAgent(app.backend);
  const socket = await app.backend.openSocket();
  const panel = app.page.getByTestId('preview-panel');

  /** A conversation whose reply links to these files. With a folder it belongs to a project. */
  async function openChat(files: Record<string, string | Uint8Array>, folder?: string) {
    const conversation = await view.open(assistant.id, folder ? { extra: { workspace: folder } } : undefined);
    const chat = createChat(app.backend, socket, conversation);
    const path = (name: string) => join(chat.workspace, name);
    writeFiles(chat.workspace, files);
    const links = Object.keys(files).map((name) => `[${name}](${path(name)})`);
    if (links.length > 0) await chat.talk(`say ${links.join(' ')}`);
    return { ...chat, path, readFile: (name: string) => readFileSync(path(name), 'utf8') };
  }

  const link = (name: string) => view.messages.getByRole('button', { name, exact: true });
  const tab = (name: string) => panel.getByRole('tab', { name });
  return {
    view,
    panel,
    editor: panel.locator('.cm-content'),
    button: (name: string) => panel.getByRole('button', { name, exact: true }),
    changedMark: panel.locator('[data-refresh-state="updated"]'),
    link,
    tab,
    openChat,
    async openLink(name: string): Promise<void> {
      await link(name).click();
      await tab(name).and(app.page.locator('[aria-selected="true"]')).waitFor();
    },
  };
}
