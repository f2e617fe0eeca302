/**
 * One socket between the window and the host is one embedded view, and ends with it. Commands and reports are JSON
 * texts; the view's frames are binary messages, each a JPEG picture.
 */

export const VIEW_SOCKET_PATH = '/view';

/** The cookies and storage that all browser tabs share, also between runs. */
export const BROWSER_SESSION_PARTITION = 'persist:kestui-browser';

/** The query of the socket's address. */
export interface ViewRequest {
  /** Only a "webview" can be handed to an agent. */
  type: 'webview' | 'preview';
  /** Without a partition, what the page stores ends with the view. */
  partition?: string;
}

export interface PageSource {
  url: string;
  /** Stands in for the document at that address. */
  text?: string;
  /** Local files load from below this folder only. */
  fileRoot?: string;
  /** Forgets the pages before this one. */
  startsOver?: boolean;
}

interface Place {
  x: number;
  y: number;
}

/** `modifiers` adds up Alt 1, Control 2, Command 4 and Shift 8. */
export type PageInput =
  | (Place & { kind: 'down' | 'up' | 'move'; modifiers: number; buttons: number; button: number; clicks: number })
  | (Place & { kind: 'wheel'; modifiers: number; deltaX: number; deltaY: number })
  /** Files that are dragged over the page. Their paths are known only when they are dropped. */
  | (Place & { kind: 'drag'; modifiers: number })
  | (Place & { kind: 'drop'; modifiers: number; paths: string[] })
  | { kind: 'key-down' | 'key-up'; key: string; code: string; keyCode: number; modifiers: number; text?: string }
  | { kind: 'text' | 'composition'; text: string };

export type ViewCommand =
  | { type: 'load'; source: PageSource }
  | { type: 'go'; step: -1 | 1 }
  | { type: 'reload' }
  | { type: 'evaluate'; callId: number; script: string }
  | { type: 'size'; width: number; height: number; zoom: number }
  | { type: 'show'; isShown: boolean }
  | { type: 'input'; input: PageInput }
  | { type: 'answer-dialog'; accepts: boolean; text?: string }
  | { type: 'choose-files'; paths: string[] }
  /** After each frame; the host keeps only a few on their way. */
  | { type: 'painted' };

export interface PageConsoleLine {
  type: 'console';
  text: string;
  /** 2 is a warning, 3 an error. */
  level: number;
  line: number;
  source: string;
}

export interface PageDialog {
  type: 'dialog';
  /** "beforeunload" comes without a message: the page holds what nobody has saved, and is about to be left. */
  kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  message: string;
  defaultText: string;
}

export type PageReport =
  | PageConsoleLine
  | PageDialog
  | { type: 'opened'; contentsId: number }
  | { type: 'open-failed'; message: string }
  /** Without a value when the script has failed. */
  | { type: 'evaluated'; callId: number; value?: unknown }
  | { type: 'loading-started' | 'loading-stopped' | 'document-ready' | 'load-finished' | 'dialog-closed' }
  | { type: 'navigated'; url: string; canGoBack: boolean; canGoForward: boolean }
  | { type: 'load-failed'; errorCode: string; errorDescription: string; isMainFrame: boolean; url: string }
  | { type: 'title' | 'favicon' | 'cursor' | 'copied' | 'downloaded' | 'download-failed'; value: string }
  | { type: 'file-chooser'; allowsMultiple: boolean }
  /** By the page of a local file, besides that file. */
  | { type: 'file-read'; path: string };
