/*
 * Links the page to its parent window by messages. A look is put on the document and kept in
 * `look`, from where an event brings it to React; another message runs the handler in `requests`
 * and is answered with a boolean on the port that came with it. `requests` is filled only while a
 * canvas is being served.
 */
import { useSyncExternalStore } from 'react';
import { CANVAS_READY, type CanvasLook, type CanvasMessage } from '../common/canvas-protocol.ts';

type Requests = Record<'save' | 'export', () => Promise<void>>;

const lookChanges = new EventTarget();
let look: CanvasLook | undefined;
let requests: Requests | undefined;

export function connectWindow(): void {
  addEventListener('message', ({ source, data, ports: [port] }: MessageEvent<CanvasMessage>) => {
    if (source !== parent) return;
    if (data.type === 'look') applyLook(data.look);
    else if (port) void serve(data.type).then((isDone) => port.postMessage(isDone));
  });
  // Sent once the listener is in place, so that an answer to it is not missed.
  parent.postMessage(CANVAS_READY, '*');
}

export function useLook(): CanvasLook | undefined {
  return useSyncExternalStore(subscribe, () => look);
}

/** For the open canvas. Gives the function that ends it. */
export function serveRequests(next: Requests): () => void {
  requests = next;
  return () => {
    requests = undefined;
  };
}

async function serve(type: keyof Requests): Promise<boolean> {
  // With no canvas open there is nothing left to save, so a save counts as done, while an export
  // has nothing to give.
  if (!requests) return type === 'save';
  try {
    await requests[type]();
    return true;
  } catch (error) {
    console.error(`[Canvas] Failed to ${type}:`, error);
    return false;
  }
}

function applyLook(next: CanvasLook): void {
  const root = document.documentElement;
  root.lang = next.language;
  root.dir = next.direction;
  root.style.colorScheme = next.theme;
  for (const [name, value] of Object.entries(next.variables)) root.style.setProperty(name, value);
  // Set before the event goes out, since the hook reads `look` when its listener is called.
  look = next;
  lookChanges.dispatchEvent(new Event('change'));
}

function subscribe(listener: () => void): () => void {
  lookChanges.addEventListener('change', listener);
  return () => lookChanges.removeEventListener('change', listener);
}
