import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** One way to have something done. Paths are absolute and addresses begin with a scheme, so none reads as an option. */
export interface Invocation {
  command: string;
  args?: string[];
  cwd?: string;
  /** Written to its standard input. */
  input?: string | Buffer;
  /** For a program that reports failure even when it has done its work. */
  isExitCodeMeaningless?: boolean;
}

export const FOLDER_TOOLS = ['vscode', 'terminal', 'explorer'] as const;
export type FolderTool = (typeof FOLDER_TOOLS)[number];

/** For each job, the ways to try, best first. */
export type Programs = Record<FolderTool | 'open' | 'reveal' | 'copyText', (target: string) => Invocation[]>;

const LINUX_TERMINALS = ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'xfce4-terminal', 'kitty', 'xterm'];

const openOnLinux = (target: string): Invocation[] => [
  { command: 'xdg-open', args: [target] },
  { command: 'gio', args: ['open', target] },
];

const LINUX: Programs = {
  open: openOnLinux,
  explorer: openOnLinux,
  reveal: (path) => [
    {
      command: 'dbus-send',
      args: [
        '--session',
        '--print-reply',
        '--dest=org.freedesktop.FileManager1',
        '/org/freedesktop/FileManager1',
        'org.freedesktop.FileManager1.ShowItems',
        // A comma would begin the list's next item.
        `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
        'string:',
      ],
    },
    ...openOnLinux(dirname(path)),
  ],
  vscode: (folder) => [{ command: 'code', args: [folder] }],
  terminal: (cwd) => LINUX_TERMINALS.map((command) => ({ command, cwd })),
  copyText: (input) => [
    { command: 'wl-copy', input },
    { command: 'xclip', args: ['-selection', 'clipboard'], input },
    { command: 'xsel', args: ['--clipboard', '--input'], input },
  ],
};

const MACOS: Programs = {
  open: (target) => [{ command: 'open', args: [target] }],
  explorer: (folder) => [{ command: 'open', args: ['-a', 'Finder', folder] }],
  reveal: (path) => [{ command: 'open', args: ['-R', path] }],
  vscode: (folder) =>
    ['code', '/Applications/Visual Studio Code.app/Contents/Resources/app/bin/code'].map((command) => ({
      command,
      args: [folder],
    })),
  terminal: (folder) => [{ command: 'open', args: ['-a', 'Terminal', folder] }],
  copyText: (input) => [{ command: 'pbcopy', input }],
};

const WINDOWS: Programs = {
  open: (target) => [{ command: 'rundll32', args: ['url.dll,FileProtocolHandler', target] }],
  explorer: (folder) => [{ command: 'explorer', args: [folder], isExitCodeMeaningless: true }],
  reveal: (path) => [{ command: 'explorer', args: ['/select,', path], isExitCodeMeaningless: true }],
  // The `code` on the search path is a batch file, which only a shell could start.
  vscode: (folder) =>
    [join(process.env.LOCALAPPDATA ?? '', 'Programs'), process.env.ProgramFiles ?? ''].map((programs) => ({
      command: join(programs, 'Microsoft VS Code', 'Code.exe'),
      args: [folder],
    })),
  terminal: (cwd) => [
    { command: 'wt', args: ['-d', '.'], cwd },
    { command: 'cmd', args: ['/c', 'start', 'cmd'], cwd },
  ],
  copyText: (text) => [{ command: 'clip', input: Buffer.from(text, 'utf16le') }],
};

export function programsFor(platform: NodeJS.Platform): Programs {
  if (platform === 'win32') return WINDOWS;
  return platform === 'darwin' ? MACOS : LINUX;
}
