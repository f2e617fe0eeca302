import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { TestApplication } from './application.ts';
import { createConversation } from './conversations.ts';
import { waitFor } from './wait-for.ts';

/** The conversation page of the real application, as a person uses it. */
export function driveChatPage(app: TestApplication) {
  const { page } = app;
  const main = page.locator('main');
  const composer = main.locator('[data-testid$="-sendbox"]');
  const input = composer.locator('textarea').first();
  const sendButton = composer.getByRole('button', { name: /^Send now/ });
  const stopButton = composer.getByRole('button', { name: 'Stop', exact: true });

  const create = (assistantId: string, fields: object = {}) =>
    createConversation(app.backend, { name: 'A chat', assistant: { id: assistantId }, ...fields });
  const visit = (id: string) => app.visit(`/conversation/${id}`);

  /** Opens a new conversation with this assistant. */
  async function open(assistantId: string, fields?: object): Promise<ApiConversation> {
    const conversation = await create(assistantId, { name: `Chat ${performance.now()}`, ...fields });
    await visit(conversation.id);
    await main.getByRole('heading', { name: conversation.name }).waitFor({ state: 'attached' });
    await main.getByTestId('single-chat-empty-state').waitFor();
    return conversation;
  }

  /** Resolves when the backend has the text. */
  async function send(text: string): Promise<void> {
    await input.fill(text);
    await input.press('Enter');
    await composer.locator('[aria-busy][aria-label^=Send]').waitFor({ state: 'detached' });
    await waitFor('the composer to empty', async () => (await input.inputValue()) === '');
  }

  return {
    composer,
    input,
    sendButton,
    stopButton,
    messages: main.locator('.conversation-messages'),
    create,
    visit,
    open,
    send,
    waitUntilIdle: () => sendButton.waitFor(),
  };
}
