/*
 * Lets a page ask its host questions and hear what the host pushes. Each question is posted with a
 * fresh id and its promise kept in `calls`; the host answers through a receiver on the global
 * object, which settles the promise with that id. Pushed messages go to the listeners of their
 * channel instead.
 */
import type { StartScriptHost } from '../types.ts';
import type { HostMessage, PageMessage, PageReceiver } from '../window/messages.ts';

export function connectHost(
  receiverName: string,
  post: (message: PageMessage) => void,
  setCloseGuard: (isOn: boolean) => void,
): StartScriptHost {
  const calls = new Map<number, PromiseWithResolvers<unknown> & { file?: File }>();
  const listeners = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  let lastId = 0;

  async function call(toMessage: (id: number) => PageMessage, file?: File): Promise<unknown> {
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    post(toMessage(id));
    // If `post` throws, the promise rejects and no entry is left behind. The file stays here until
    // the answer comes, so that `getFile` can hand it out by id.
    calls.set(id, { ...answer, file });
    return answer.promise;
  }

  function push(channel: string, payload: unknown): void {
    // Iterates over a copy, so a listener added during this push does not receive it.
    for (const entry of [...listeners]) {
      try {
        if (entry.channel === channel) entry.listener(payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  const receiver: PageReceiver = {
    getFile: (id) => calls.get(id)?.file,
    receive(json) {
      const message: HostMessage = JSON.parse(json);
      if (message.type === 'push') return push(message.channel, message.payload);
      if (message.type === 'close-guard') return setCloseGuard(message.isOn);
      if (message.type === 'key')
        return void document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', message.key));
      // An empty error text still rejects, and an answer with an unknown id is ignored.
      if (message.error === undefined) calls.get(message.id)?.resolve(message.value);
      else calls.get(message.id)?.reject(new Error(message.error));
      calls.delete(message.id);
    },
  };
  Object.defineProperty(globalThis, receiverName, { value: Object.freeze(receiver) });

  return {
    invoke: (channel, payload) => call((id) => ({ type: 'invoke', id, channel, payload })),
    on(channel, listener) {
      // A new object each time, so a function registered twice is called twice and each remover
      // takes away just its own entry.
      const entry = { channel, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    async getPathForFile(file) {
      return file instanceof File ? String(await call((id) => ({ type: 'file-path', id }), file)) : '';
    },
  };
}
