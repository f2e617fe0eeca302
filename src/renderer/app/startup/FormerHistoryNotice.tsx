/*
 * Warns about data from an earlier installation that did not arrive whole. On mount the component
 * listens for a stopped import and also asks the backend for what has already happened, since an
 * event sent before the listener existed would be missed. A stopped import and a failed upgrade
 * share one notice through `tell`; settings that were not handed over get a second one through
 * `tellMissing`, which remembers in local storage what it last told.
 */
import { useEffect } from 'react';
import type { FormerThing } from '../../../common/api/application.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { readStored, writeStored } from '../../base/platform/local-storage.ts';

const KEY = 'former-history';

const TOLD_KEY = 'kestui.formerSettingsTold';
const NAMES: Record<FormerThing, string> = {
  settings: 'common.settings',
  models: 'settings.model',
  mcpServers: 'settings.mcpServerList',
  assistants: 'settings.assistants',
  channels: 'settings.channels',
};

/** An empty list of chats would look as if the person's history were gone. Stays until it is closed. */
export function FormerHistoryNotice() {
  useEffect(() => {
    const { application } = ipcBridge;
    const stopListening = application.importStopped.on(({ file }) => tell(file));
    application.getStoppedImport.invoke().then(
      ({ stopped_at }) => tell(stopped_at),
      () => {
        // The event still tells of it.
      },
    );
    void application.getFailedUpgrade.invoke().then(tell);
    void application.getFailedHandOver.invoke().then(tellMissing);
    return () => {
      stopListening();
      notice.close(KEY);
    };
  }, []);
  return null;
}

function tell(file: string | null): void {
  // Null or an empty name means that there is nothing to tell.
  if (!file) return;
  const [title, description] = ['title', 'description'].map((name) => i18n.t(`common.formerHistory.${name}`, { file }));
  notice.warning({ key: KEY, title, description, duration: 0 });
}

/** What the backend refuses fails at every start, and is told once. */
function tellMissing(things: FormerThing[]): void {
  // A list of models and channels becomes "models,channels". The same text in storage keeps the
  // notice silent; a changed list is told again.
  const told = things.join();
  if (told === (readStored(TOLD_KEY) ?? '')) return;
  writeStored(TOLD_KEY, told);
  // The empty list was stored first, so a failure that returns later counts as new.
  if (things.length === 0) return;
  const names = things.map((thing) => i18n.t(NAMES[thing])).join(', ');
  const [title, description] = ['title', 'description'].map((name) =>
    i18n.t(`common.formerSettings.${name}`, { names }),
  );
  notice.warning({ key: TOLD_KEY, title, description, duration: 0 });
}
