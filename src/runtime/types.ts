/** Everything an application may ask of the desktop runtime. Nothing here says how windows are really run. */

/** Whatever listens returns the function that ends the listening. */
export type Unsubscribe = () => void;

export interface EventSource<Events extends { [Name in keyof Events]: unknown[] }> {
  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe;
}

/** Must be cancelled before the listener returns. */
export interface Cancellable {
  preventDefault(): void;
}

// Lifecycle

export interface LifecycleEvents {
  'before-quit': [event: Cancellable];
  'will-quit': [event: Cancellable];
  quit: [exitCode: number];
}

export interface Lifecycle extends EventSource<LifecycleEvents> {
  /**
   * The environment that the application was given. What starts it again must not inherit what this run has added
   * since.
   */
  readonly startEnvironment: NodeJS.ProcessEnv;
  /** "before-quit", then the work of `holdQuitFor`, "will-quit", "quit", and the process ends. Signals call this too. */
  quit(exitCode?: number): void;
  /** Ends the process at once, without the events. The windows go with it. */
  exit(exitCode: number): never;
  /** Starts the same command again once this process has ended; follow it with `quit` or `exit`. */
  relaunch(options?: { without(argument: string): boolean }): void;
  /** Work that a quit waits for between "before-quit" and "will-quit". */
  holdQuitFor(work: () => Promise<void>): Unsubscribe;
}

export interface SecondInstance {
  args: string[];
  workingFolder: string;
  data: Record<string, unknown>;
}

export interface InstanceLock {
  /** Instances that knocked before the first listener came are handed to it. */
  onSecondInstance(listener: (instance: SecondInstance) => void): Unsubscribe;
  /** From now on, an instance that knocks waits for the end of this process and then starts itself. */
  leaveToNext(): void;
  /** The end of the process releases the lock as well. */
  release(): Promise<void>;
}

// Windows

export interface Size {
  width: number;
  height: number;
}

export interface Bounds extends Size {
  x: number;
  y: number;
}

export interface Display {
  bounds: Bounds;
  workArea: Bounds;
  isPrimary: boolean;
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** Full screen is always allowed; whatever is not granted is denied without asking the person. */
export type PagePermission = 'microphone' | 'clipboard-read' | 'clipboard-write' | 'local-fonts';

/** The one site that windows may show. */
export interface Site {
  /** The address that pages see, such as "http://127.0.0.1:13399". What they store belongs to it. */
  origin: string;
  /** The loopback port that really serves the origin. */
  port: number;
  /** An empty HTML page of the site, with which each window opens. */
  blankPath: string;
  /** Sent with every request of the windows, and hidden from their scripts. */
  cookie: { name: string; value: string };
}

export interface FindBrowserOptions {
  /** A path or command that the person has set. When given, nothing else is tried. */
  preferred?: string | undefined;
  /** A cache folder of `@puppeteer/browsers`, tried after the browsers of the machine, and on macOS before them. */
  downloadFolder?: string | undefined;
}

export interface DesktopOptions {
  /** From `findBrowsers`. The first that starts is used. */
  browserPaths: readonly string[];
  /** A folder for the browser alone. A snap, which may not write there, gets one of its own. */
  profileFolder: string;
  /** The class by which a Linux desktop groups the windows. */
  appId: string;
  site: Site;
  permissions: readonly PagePermission[];
  /** Runs without a display; windows work but are never seen. */
  isHeadless?: boolean;
  /** For test runs only: lets every program on this machine steer the windows through `devtoolsAddress`. */
  exposesDevtools?: boolean;
  disablesGpu?: boolean;
  /** The browser starts another by itself. No event, since it may crash before there is a desktop to listen to. */
  onGpuProcessGone?(exit: ProcessExit): void;
  /** The zoom of a new profile. Any later change makes the browser show its zoom bubble for a moment. */
  defaultZoom?: number;
}

export interface ProcessExit {
  /** "crashed", "killed", "oom", "launch-failed", ... */
  reason: string;
  exitCode: number;
}

export interface Download {
  name: string;
  /** Where it lies now, in the person's folder for downloads. Missing when it failed. */
  path?: string;
}

export interface DesktopEvents {
  /** The last window was closed, other than by `stop`. */
  'all-windows-closed': [];
  /** The browser ended by itself. Its windows have sent "closed"; this desktop can open no more. */
  lost: [];
  /** What a window was saving has arrived, or never will. The browser tells the person nothing of it. */
  'download-ended': [download: Download];
}

export interface Desktop extends EventSource<DesktopEvents> {
  /** What Playwright's `connectOverCDP` takes; only with `exposesDevtools`. */
  readonly devtoolsAddress: string | undefined;
  readonly processId: number;
  /** Whether the browser has. Once a window is closed, this tells why. */
  hasCrashed(): Promise<boolean>;
  getDisplays(): Promise<Display[]>;
  /** Resolves with an empty window: add listeners, then `load`. Rejects with "WINDOW_CLOSED" if the person is faster. */
  createWindow(options: WindowOptions): Promise<AppWindow>;
  /** Resolves with an empty, hidden one. No other window may have this title. */
  createOverlay(title: string, size: Size): Promise<Overlay>;
  stop(): Promise<void>;
}

export interface WindowOptions {
  /** Shown until the page brings its own title. The icon is the page's. */
  title: string;
  /** Centred on the primary display when it has no position. */
  bounds: Size | Bounds;
  /** It then has `bounds` once the person takes that back. */
  isMaximized?: boolean;
  minimumSize?: Size;
  /** Shown until the page draws. */
  backgroundColor?: string;
  /** Stays out of sight until `show`. A window cannot be created unseen, so it may flash: ask only when it is to stay away. */
  isHidden?: boolean;
  startScript?: string;
}

/**
 * A start script is the body of a function that runs before the first script of each page, in the main frame and on
 * the site's origin only. Its one parameter is named `host` and has this shape; the page itself cannot reach it.
 */
export interface StartScriptHost {
  /** Calls the window's handler of that channel. Values travel as JSON; a failed or missing handler rejects. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  /** Receives what `send` pushes on that channel. */
  on(channel: string, listener: (payload: unknown) => void): Unsubscribe;
  /** The local path of a dropped or picked `File`; empty when it has none. */
  getPathForFile(file: unknown): Promise<string>;
}

export interface KeyInput {
  type: 'keyDown';
  key: string;
  code: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
  isComposing: boolean;
}

export interface LoadFailure {
  errorCode: string;
  errorDescription: string;
  validatedURL: string;
  isMainFrame: boolean;
}

export interface WindowEvents {
  'ready-to-show': [];
  'load-finished': [];
  'load-failed': [failure: LoadFailure];
  'navigated-in-page': [url: string];
  /** `console.error` calls and uncaught exceptions. */
  'console-error': [entry: { message: string; source: string; line: number }];
  /** The page's process died; `load` brings it back. */
  'page-gone': [details: ProcessExit];
  /** Once for each time that the page stops answering. */
  unresponsive: [];
  /** A link or script asked for an http, https or mailto address outside the site. It was not loaded. */
  'external-link': [url: string];
  /** A key pressed with Control or Command. The browser's own shortcuts (zoom, new tab, print, ...) never act. */
  shortcut: [input: KeyInput];
  /** Moved or resized. */
  'bounds-changed': [];
  'state-changed': [state: WindowState, previous: WindowState];
  'devtools-changed': [isOpen: boolean];
  /** The person or `close` wants the window closed. Sent only while `setCloseGuard` is on. */
  close: [event: Cancellable];
  /** `state` and `normalBounds` keep their last values. */
  closed: [];
}

/** Actions on a closed window do nothing; those that must answer something reject. */
export interface AppWindow extends EventSource<WindowEvents> {
  readonly id: number;
  readonly isClosed: boolean;
  /** Neither hidden nor closed; a minimised window counts as visible. */
  readonly isVisible: boolean;
  readonly isFocused: boolean;
  readonly isDevtoolsOpen: boolean;
  readonly state: WindowState;
  /** The bounds that the window has, or last had, in the state "normal". */
  readonly normalBounds: Bounds;
  /** Empty before the first load. */
  readonly url: string;

  /** Loads an address of the site (a path will do) afresh; resolves when it has loaded, rejects when it cannot. */
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  /** Until the page sets another. */
  setTitle(title: string): Promise<void>;
  /** For the pages loaded from now on. */
  setStartScript(script: string): Promise<void>;
  /** Answers the start script's `invoke`. */
  handle(channel: string, handler: (payload: unknown) => unknown): Unsubscribe;
  /** Pushes to the start script, in order. With no page of the site loaded, the message is dropped. */
  send(channel: string, payload?: unknown): void;

  /** Leaves the maximised and full-screen states first. */
  setBounds(bounds: Bounds): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  /** From minimised to what it was before; from maximised or full screen to normal. */
  restore(): Promise<void>;
  /** Brings it back from hidden or minimised, and focuses it. */
  show(): Promise<void>;
  focus(): Promise<void>;
  /** Minimises where the system has no way to hide a window. */
  hide(): Promise<void>;
  /** Turn it on only while a close may be cancelled: the browser shows a question for an instant at each guarded close. */
  setCloseGuard(isOn: boolean): Promise<void>;
  close(): Promise<void>;
  /** For a window that doesn't even close because its page hangs. Answers false when the page answers after all. */
  endIfStuck(patienceMs: number): Promise<boolean>;

  /** True page zoom, kept across loads; 1 is 100 %. */
  setZoom(factor: number): Promise<void>;
  /** Answers whether the tools are open afterwards. */
  setDevtoolsOpen(isOpen: boolean): Promise<boolean>;
  /** The visible page as PNG. */
  captureScreenshot(): Promise<Uint8Array>;
}

/**
 * On X11 a window without a frame that stays on top, takes no keyboard and can be cut to a shape. Elsewhere an ordinary
 * small window. Place, show and hide it here; for all else, use `window`.
 */
export interface Overlay {
  readonly window: AppWindow;
  readonly isCutOut: boolean;
  setBounds(bounds: Bounds): Promise<void>;
  /** Both areas count from the window's corner. A click outside `clickable` reaches the window below. */
  setShape(visible: readonly Bounds[], clickable: Bounds): void;
  show(): Promise<void>;
  hide(): Promise<void>;
  /** For dragging it; nothing where it has a frame to be dragged by. */
  getPointer(): Promise<{ x: number; y: number } | undefined>;
}

// Embedded views

export interface ViewsOptions {
  /** From `findBrowsers`. The first that starts is used. */
  browserPaths: readonly string[];
  /** A folder for the views alone: they share nothing with the windows. */
  profileFolder: string;
  downloadFolder: string;
  /** Those that the browser may be sent through, with the logins that they ask for. */
  proxies?: readonly URL[];
  /** How long their browser stays after the last view. */
  idleMs?: number;
}

/** Foreign pages, run out of sight. Whoever shows one draws its frames and sends the input on. */
export interface Views {
  /** "kept": cookies and storage that all such views share, also between runs. "private": they end with the view. */
  open(storage: 'kept' | 'private'): Promise<EmbeddedView>;
  /** Ends every view, and removes all that pages have stored. */
  clearData(): Promise<void>;
  stop(): Promise<void>;
}

export interface ViewSource {
  url: string;
  /** Stands in for the document at that address, whose neighbours still load. */
  text?: string;
  /** Local files load from below this folder only. */
  fileRoot?: string;
  /** Forgets the pages before this one. */
  startsOver?: boolean;
}

/** Places are in pixels of the frames. `modifiers` adds up Alt 1, Control 2, Command 4 and Shift 8. */
export type ViewInput =
  | {
      kind: 'down' | 'up' | 'move';
      x: number;
      y: number;
      modifiers: number;
      buttons: number;
      button: number;
      clicks: number;
    }
  | { kind: 'wheel'; x: number; y: number; modifiers: number; deltaX: number; deltaY: number }
  /** Files that are dragged over the page. Beside it, they have left. */
  | { kind: 'drag'; x: number; y: number; modifiers: number }
  | { kind: 'drop'; x: number; y: number; modifiers: number; paths: string[] }
  | { kind: 'key-down' | 'key-up'; key: string; code: string; keyCode: number; modifiers: number; text?: string }
  | { kind: 'text' | 'composition'; text: string };

export type ViewReport =
  | { type: 'loading-started' | 'loading-stopped' | 'document-ready' | 'load-finished' | 'dialog-closed' }
  | { type: 'navigated'; url: string; canGoBack: boolean; canGoForward: boolean }
  | { type: 'load-failed'; errorCode: string; errorDescription: string; isMainFrame: boolean; url: string }
  /** Level 2 is a warning, 3 an error. */
  | { type: 'console'; text: string; level: number; line: number; source: string }
  | { type: 'title' | 'favicon' | 'cursor' | 'copied' | 'downloaded' | 'download-failed'; value: string }
  /** The page stands still until `answerDialog`. */
  | { type: 'dialog'; kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; message: string; defaultText: string }
  | { type: 'file-chooser'; allowsMultiple: boolean }
  /** By the page of a local file, besides that file. */
  | { type: 'file-read'; path: string };

export interface ViewEvents {
  /** Before `load` does anything. */
  'will-load': [];
  /** A JPEG picture of the whole view. */
  frame: [picture: Uint8Array];
  report: [report: ViewReport];
  /** By `close`, or because its page or browser has died. */
  closed: [];
}

/** Actions on a closed view do nothing; those that must answer something reject. */
export interface EmbeddedView extends EventSource<ViewEvents> {
  readonly id: number;
  /** The page's name in the DevTools protocol, which is also that of its main frame. */
  readonly targetId: string;
  readonly url: string;
  /** What `load` was given, until the next page is there. */
  readonly pendingUrl: string | undefined;
  readonly title: string;
  /** Resolves when the load has begun. */
  load(source: ViewSource): Promise<void>;
  /** One page back for -1, one forward for 1. */
  go(step: number): Promise<void>;
  reload(): Promise<void>;
  /** The value of a script in the page. */
  evaluate(script: string): Promise<unknown>;
  /** Whether the page would ask before it is left. */
  holdsWork(): Promise<boolean>;
  setSize(size: Size & { zoom: number }): Promise<void>;
  /** Frames come only while it is shown. */
  setShown(isShown: boolean): Promise<void>;
  sendInput(input: ViewInput): Promise<void>;
  answerDialog(accepts: boolean, text?: string): Promise<void>;
  /** Answers the last "file-chooser". */
  chooseFiles(paths: string[]): Promise<void>;
  attachDebugger(): Promise<ViewDebugger>;
  close(): Promise<void>;
}

/** The DevTools protocol with one view, unfiltered. Frames of other sites are sessions of their own. */
export interface ViewDebugger extends EventSource<{ event: [method: string, params: unknown, frameSession?: string] }> {
  hasFrameSession(id: string): boolean;
  send(method: string, params: unknown, frameSession?: string): Promise<unknown>;
  detach(): Promise<void>;
}

// The system around the windows

export interface FileFilter {
  name: string;
  /** Without dots; "*" is any file. */
  extensions: string[];
}

export interface DialogOptions {
  title?: string | undefined;
  defaultPath?: string | undefined;
  filters?: readonly FileFilter[] | undefined;
}

export interface OpenDialogOptions extends DialogOptions {
  kind: 'file' | 'folder';
  allowsMultiple?: boolean | undefined;
}

/** "unavailable": this machine has no native dialog, so the application should show a picker of its own. */
export type DialogResult = { kind: 'chosen'; paths: string[] } | { kind: 'cancelled' } | { kind: 'unavailable' };

export interface NotificationOptions {
  appName: string;
  title: string;
  body: string;
  iconPath?: string | undefined;
  /** Never called on macOS. */
  onClick?: (() => void) | undefined;
}

export type MenuItem =
  | { type: 'separator' }
  | { type?: 'item'; label: string; isDisabled?: boolean; onClick?: () => void; submenu?: readonly MenuItem[] };

export interface TrayOptions {
  appId: string;
  /** A square PNG file; the system scales it. */
  iconPath: string;
  tooltip: string;
  /** On macOS the click also opens the menu. */
  onClick?: () => void;
  /** Windows only; other systems know no double click on a tray icon. */
  onDoubleClick?: () => void;
}

export interface Tray {
  /** False once the panel that showed the icon is gone; it turns true again when the panel returns. */
  readonly isShown: boolean;
  setMenu(items: readonly MenuItem[]): void;
  stop(): Promise<void>;
}

export type KeepAwakeKind = 'prevent-app-suspension' | 'prevent-display-sleep';

/** How the system starts the application. */
export interface Launcher {
  /** Letters, digits, dots and dashes. */
  appId: string;
  appName: string;
  /** A PNG file. */
  iconPath: string;
  /** The executable, then its arguments. */
  command: readonly string[];
}

export type StandardFolder = 'home' | 'temp' | 'appData' | 'desktop' | 'documents' | 'downloads';
