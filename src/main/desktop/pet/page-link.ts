import { trustPeer } from '../../../common/bridge/endpoints.ts';
import type { PetCalls, PetPushes } from '../../../common/pet.ts';
import type { Overlay } from '../../../runtime/index.ts';

const PAGE_PATH = '/pages/pet/index.html';

/** Typed calls with one of the pet's two pages. */
export function linkPage({ window, isCutOut }: Overlay, view: 'animal' | 'bubble') {
  return {
    async load(): Promise<void> {
      await window.setStartScript('globalThis.petHost = host;');
      await window.load(`${PAGE_PATH}?${isCutOut ? 'cut-out&' : ''}${view}`);
    },
    handle<Name extends keyof PetCalls>(name: Name, handler: (payload: PetCalls[Name]) => unknown): void {
      window.handle(name, (payload) => handler(trustPeer(payload)));
    },
    send: <Name extends keyof PetPushes>(name: Name, payload: PetPushes[Name]) => window.send(name, payload),
  };
}
