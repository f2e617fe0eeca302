import type { KeyInput, Site } from '../types.ts';

export type PageSite = Pick<Site, 'origin' | 'blankPath'>;

/** The globals through which a window and its page talk. */
export interface LinkNames {
  /** A function that takes a `PageMessage` as JSON text. */
  binding: string;
  /** The page's `PageReceiver`. */
  receiver: string;
}

export type PageMessage =
  | { type: 'invoke'; id: number; channel: string; payload: unknown }
  | { type: 'file-path'; id: number }
  | { type: 'shortcut'; input: KeyInput }
  | { type: 'link'; url: string }
  | { type: 'focus'; isFocused: boolean }
  /** The window may stand elsewhere, or in another state. */
  | { type: 'placed' };

export type HostMessage =
  | { type: 'answer'; id: number; value?: unknown; error?: string }
  | { type: 'push'; channel: string; payload: unknown }
  | { type: 'close-guard'; isOn: boolean }
  /** Pressed in a frame, for the page around it. */
  | { type: 'key'; key: object };

export interface PageReceiver {
  receive(json: string): void;
  /** The file of a "file-path" message. */
  getFile(id: number): unknown;
}
