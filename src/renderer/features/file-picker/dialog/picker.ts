import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { OpenDialogOptions } from '../../../../common/records/application.ts';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { createStore } from '../../../base/react/store.ts';

const LAST_FOLDER_KEY = 'kestui:file-picker-folder';
const ROOT = '/';

export interface PickerEntry {
  name: string;
  fullPath: string;
  isDir: boolean;
}

interface PickerState {
  /** The last one that could be listed; empty before that. */
  folder: string;
  typedPath: string;
  status: 'loading' | 'listed' | 'failed';
  entries: PickerEntry[];
  selected: string[];
}

export type Picker = ReturnType<typeof createPicker>;

/** Walks the folders of the machine that runs the backend. */
export function createPicker({ properties = [], filters = [], defaultPath }: OpenDialogOptions) {
  const picksFolder = properties.includes('openDirectory');
  // Asked for neither, a native dialog picks a file.
  const picksFiles = properties.includes('openFile') || !picksFolder;
  const store = createStore<PickerState>({ folder: '', typedPath: '', status: 'loading', entries: [], selected: [] });
  const change = (changes: Partial<PickerState>) => store.update((state) => ({ ...state, ...changes }));
  let lastListing = 0;

  /** What was typed since `typedBefore` stays in the field. */
  async function list(folder: string, typedBefore = store.get().typedPath): Promise<void> {
    const listing = ++lastListing;
    change({ status: 'loading', selected: [] });
    // The dialog says that the folder cannot be opened; the client has logged why.
    const entries = await readFolder(folder).catch(() => undefined);
    if (listing !== lastListing) return;
    if (!entries) return change({ status: 'failed', entries: [] });
    writeStored(LAST_FOLDER_KEY, folder);
    const offered = entries.filter(({ name, isDir }) => isDir || (picksFiles && matchesFilters(name, filters)));
    const { typedPath } = store.get();
    change({ status: 'listed', folder, typedPath: typedPath === typedBefore ? folder : typedPath, entries: offered });
  }

  async function start(): Promise<void> {
    const folder = defaultPath || readStored(LAST_FOLDER_KEY) || (await readFirstFolder());
    // The person may have been quicker.
    if (lastListing === 0) await list(folder, '');
    if (defaultPath || store.get().status !== 'failed') return;
    // The last folder is gone, as in a home that has another name now.
    const firstFolder = await readFirstFolder();
    if (lastListing === 1) await list(firstFolder, '');
  }

  function toggle(path: string): void {
    const { selected } = store.get();
    if (selected.includes(path)) change({ selected: selected.filter((other) => other !== path) });
    else change({ selected: properties.includes('multiSelections') ? [...selected, path] : [path] });
  }

  /** What confirming would answer; nothing while there is nothing to confirm. */
  function getChoice(): string[] | undefined {
    const { folder, status, selected } = store.get();
    if (selected.length > 0) return selected;
    return picksFolder && folder && status !== 'loading' ? [folder] : undefined;
  }

  /** As a shell reads it. Whoever visits a server has no home there. */
  async function readTyped(): Promise<string> {
    const typed = store.get().typedPath.trim();
    if (!/^~([\\/]|$)/.test(typed) || !isDesktopApp()) return typed;
    return (await readFirstFolder()) + typed.slice(1);
  }

  /** A folder that was only typed is opened first. Answers nothing when it cannot be, which the dialog then says. */
  async function confirm(): Promise<string[] | undefined> {
    const typed = await readTyped();
    const { folder, selected } = store.get();
    if (selected.length > 0 || typed === '' || typed === folder) return getChoice();
    await list(typed);
    return store.get().folder === typed ? getChoice() : undefined;
  }

  return {
    store,
    picksFolder,
    start,
    type: (typedPath: string) => change({ typedPath }),
    goToTyped: async () => list((await readTyped()) || ROOT),
    goUp: () => list(getParentFolder(store.get().folder)),
    choose: ({ fullPath, isDir }: PickerEntry) => (isDir ? list(fullPath) : toggle(fullPath)),
    getChoice,
    confirm,
  };
}

/** A root, such as "/" or "C:\", is its own parent. */
export function getParentFolder(folder: string): string {
  const [, root = ROOT, below = ''] = /^((?:[a-z]:)?[/\\])(.*)$/is.exec(folder) ?? [];
  return root + below.replace(/[/\\]*[^/\\]*[/\\]*$/, '');
}

/** The backend sorts them, folders first. */
async function readFolder(folder: string): Promise<PickerEntry[]> {
  const items = await ipcBridge.fs.getFilesByDir.invoke({ dir: folder, root: folder });
  return items.flatMap(({ name, full_path: fullPath, is_dir: isDir = false, is_file: isFile }) =>
    fullPath && (isDir || isFile) ? [{ name, fullPath, isDir }] : [],
  );
}

/** On a server, the work folder: a visitor has no home there. */
async function readFirstFolder(): Promise<string> {
  const { getPath, systemInfo } = ipcBridge.application;
  const reading = isDesktopApp()
    ? getPath.invoke({ name: 'home' })
    : systemInfo.invoke().then(({ rezuDir }) => rezuDir);
  // The root can always be listed.
  return (await reading.catch(() => '')) || ROOT;
}

function matchesFilters(name: string, filters: NonNullable<OpenDialogOptions['filters']>): boolean {
  const extensions = filters.flatMap((filter) => filter.extensions);
  if (extensions.length === 0 || extensions.includes('*')) return true;
  return extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
}
