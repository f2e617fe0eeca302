import { createRequire } from 'node:module';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { Unsubscribe } from '../types.ts';
import { createSerialQueue } from '../waiting.ts';
import type { HostMessage, LinkNames, PageMessage, PageSite } from './messages.ts';

const NAMES: LinkNames = { binding: '__runtimePost', receiver: '__runtimeReceiver' };
// Not imported, because the page's code is checked against the browser's types and ours against those of Node.js.
const PAGE_FUNCTIONS = Object.values(createRequire(import.meta.url)('../page/index.ts')).join('\n');

/** Keeps the browser's actions from the frames of a page too, and tells the keys that mean one. */
export const FRAME_GUARD = {
  world: 'window-frame',
  source: `(post) => {\n${PAGE_FUNCTIONS}\nblockBrowserActionsInFrame(post);\n}`,
};

/** Messages between the application and the start script. Only the site's own page in the main frame is heard. */
export class PageLink extends Emitter<{ message: [message: PageMessage] }> {
  readonly #page: Session;
  readonly #site: PageSite;
  readonly #handlers = new Map<string, (payload: unknown) => unknown>();
  readonly #enqueueScript = createSerialQueue();
  #scriptId: string | undefined;
  #context: { id: number; uniqueId: string } | undefined;

  constructor(page: Session, mainFrameId: string, { origin, blankPath }: PageSite) {
    super();
    this.#page = page;
    this.#site = { origin, blankPath };
    page.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.frameId !== mainFrameId || !context.auxData.isDefault) return;
      this.#context = context.origin === origin ? context : undefined;
    });
    for (const name of ['Runtime.executionContextsCleared', 'Inspector.targetCrashed'] as const) {
      page.on(name, () => {
        this.#context = undefined;
      });
    }
    page.on('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
      if (name !== NAMES.binding || executionContextId !== this.#context?.id) return;
      this.#receive(JSON.parse(payload), this.#context.uniqueId);
    });
  }

  async install(startScript: string): Promise<void> {
    await Promise.all([
      this.#page.send('Runtime.enable'),
      // Each line that the page logs would carry its whole stack, and each request too. We tell only where it began.
      this.#page.send('Runtime.setMaxCallStackSizeToCapture', { size: 1 }).catch(ignoreIfGone),
      this.#page.send('Runtime.addBinding', { name: NAMES.binding }),
      this.setStartScript(startScript),
    ]);
  }

  setStartScript(script: string): Promise<void> {
    const start = `startPage(${JSON.stringify(NAMES)}, ${JSON.stringify(this.#site)}, startScript)`;
    const source = `((startScript) => {\n${PAGE_FUNCTIONS}\n${start};\n})(function (host) {\n${script}\n});`;
    return this.#enqueueScript(async () => {
      const identifier = this.#scriptId;
      // Sent together, so that no page starts between the two.
      const [, added] = await Promise.all([
        identifier && this.#page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }),
        this.#page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      ]);
      this.#scriptId = added.identifier;
    });
  }

  /** Resolves once every start script set so far is in place. */
  whenScriptIsSet(): Promise<void> {
    return this.#enqueueScript(async () => {});
  }

  handle(channel: string, handler: (payload: unknown) => unknown): Unsubscribe {
    this.#handlers.set(channel, handler);
    return () => this.#handlers.get(channel) === handler && this.#handlers.delete(channel);
  }

  async post(message: HostMessage, uniqueContextId = this.#context?.uniqueId): Promise<void> {
    if (!uniqueContextId) return;
    await this.#page
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `(json) => globalThis.${NAMES.receiver}?.receive(json)`,
        arguments: [{ value: JSON.stringify(message) }],
        uniqueContextId,
        // The browser asks before closing only a page that the person has touched.
        userGesture: message.type === 'close-guard',
      })
      .catch(ignoreIfGone);
  }

  #receive(message: PageMessage, contextId: string): void {
    if (message.type === 'invoke') {
      void this.#answer(message.id, contextId, () => this.#invoke(message.channel, message.payload));
    } else if (message.type === 'file-path') {
      void this.#answer(message.id, contextId, () => this.#findFilePath(message.id, contextId));
    } else {
      this.emit('message', message);
    }
  }

  /** The answer goes to the page that asked, never to one loaded since. */
  async #answer(id: number, contextId: string, work: () => unknown): Promise<void> {
    try {
      await this.post({ type: 'answer', id, value: await work() }, contextId);
    } catch (error) {
      await this.post({ type: 'answer', id, error: error instanceof Error ? error.message : String(error) }, contextId);
    }
  }

  #invoke(channel: string, payload: unknown): unknown {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler for "${channel}"`);
    return handler(payload);
  }

  async #findFilePath(id: number, uniqueContextId: string): Promise<string> {
    const expression = `${NAMES.receiver}.getFile(${Number(id)})`;
    const { objectId } = (await this.#page.send('Runtime.evaluate', { expression, uniqueContextId })).result;
    if (!objectId) return '';
    const [{ path }] = await Promise.all([
      this.#page.send('DOM.getFileInfo', { objectId }),
      this.#page.send('Runtime.releaseObject', { objectId }),
    ]);
    return path;
  }
}
