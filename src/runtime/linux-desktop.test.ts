import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { Variant } from 'dbus-native';
import { NEEDS_BUS, offer, startPanel, startSessionBus } from '../../test/support/session-bus.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { needsLinuxTools } from '../../test/support/tools.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { getSystemLanguages, registerUrlScheme, showNotification, showOpenDialog, startTray } from './index.ts';

describe('on a session bus', NEEDS_BUS, () => {
  let folder: string;
  let bus: Awaited<ReturnType<typeof startSessionBus>>;
  before(async () => {
    bus = await startSessionBus();
    folder = bus.folder;
  });
  after(() => bus[Symbol.dispose]());

  test('the tray waits for a panel, offers its menu, and returns with a restarted panel', async () => {
    const clicks: string[] = [];
    const options = { appId: 'app', iconPath: '/icons/app.png', tooltip: 'App', onClick: () => clicks.push('icon') };
    const tray = await startTray(options);
    assert.equal(tray?.isShown, false);

    const firstPanel = await startPanel();
    await waitFor('the icon', () => tray.isShown);
    await firstPanel[Symbol.asyncDispose]();
    await waitFor('the icon to go', () => !tray.isShown);
    await using panel = await startPanel();
    await waitFor('the icon to return', () => tray.isShown);

    const kept = { label: 'Kept', onClick: () => clicks.push('kept') };
    tray.setMenu([{ label: 'Replaced', onClick: () => clicks.push('replaced') }, kept]);
    tray.setMenu([
      { label: 'a_b', isDisabled: true, onClick: () => clicks.push('disabled') },
      { type: 'separator' },
      { label: 'More', submenu: [{ label: 'Inner', onClick: () => clicks.push('inner') }] },
      kept,
    ]);
    assert.deepEqual(await panel.listItems(), [
      [3, { label: 'a__b', enabled: false }, []],
      [4, { type: 'separator' }, []],
      [
        5,
        { label: 'More', enabled: true, 'children-display': 'submenu' },
        [[6, { label: 'Inner', enabled: true }, []]],
      ],
      [2, { label: 'Kept', enabled: true }, []],
    ]);

    const item = await panel.getIcon();
    assert.partialDeepStrictEqual(await item.$props.$all(), { IconName: 'app', Menu: '/MenuBar' });
    await item.Activate(0, 0);
    for (const id of [1, 2, 3, 6]) await panel.click(id);
    await waitFor('the click', () => clicks.includes('inner'));
    assert.deepEqual(clicks, ['icon', 'kept', 'inner']);
    await tray.stop();
    assert.equal(tray.isShown, false);
  });

  test('a notification shows its text as it is, and tells of its own click', async () => {
    const clicks: string[] = [];
    const notify = (body: string) =>
      showNotification({ appName: 'App', title: 'Done', body, onClick: () => clicks.push(body) });
    assert.equal(await notify('unheard'), false);

    const bodies: string[] = [];
    const [name, path] = ['org.freedesktop.Notifications', '/org/freedesktop/Notifications'];
    await using service = await offer(name, path, {
      name,
      methods: {
        GetCapabilities: { out: { capabilities: 'as' }, handler: () => ['body-markup'] },
        Notify: {
          in: { app: 's', id: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', expiry: 'i' },
          out: { id: 'u' },
          handler: ({ body }) => bodies.push(body),
        },
      },
    });
    assert.deepEqual([await notify('<b> & co'), await notify('second')], [true, true]);
    assert.deepEqual(bodies, ['&lt;b&gt; &amp; co', 'second']);
    service.sendSignal(path, name, 'ActionInvoked', 'us', [2, 'default']);
    assert.equal(await waitFor('the click', () => clicks[0]), 'second');
  });

  test('a dialog goes to the portal, else to a dialog program, else is unavailable', async (t) => {
    const { PATH, DISPLAY = '' } = process.env;
    t.after(() => Object.assign(process.env, { PATH, DISPLAY }));
    Object.assign(process.env, { PATH: folder, DISPLAY: ':0' });
    const filters = [{ name: 'Text', extensions: ['txt'] }];
    const ask = () => showOpenDialog({ kind: 'file', defaultPath: folder, filters });
    assert.deepEqual(await ask(), { kind: 'unavailable' });
    writeFileSync(join(folder, 'kdialog'), '#!/bin/sh\nprintf "/a b\\n/c\\n"', { mode: 0o755 });
    assert.deepEqual(await ask(), { kind: 'chosen', paths: ['/a b', '/c'] });

    const responses = [
      [0, { uris: new Variant('as', ['file:///a%20%C3%BC.txt']) }],
      [1, {}],
    ];
    let asked: unknown;
    await using portal = await offer('org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop', {
      name: 'org.freedesktop.portal.FileChooser',
      methods: {
        OpenFile: {
          in: { parent: 's', title: 's', options: 'a{sv}' },
          out: { handle: 'o' },
          handler({ options }) {
            asked = options;
            portal.sendSignal('/request', 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', responses.shift());
            return '/request';
          },
        },
      },
    });
    assert.deepEqual([await ask(), await ask()], [{ kind: 'chosen', paths: ['/a ü.txt'] }, { kind: 'cancelled' }]);
    assert.partialDeepStrictEqual(asked, { directory: false, filters: [['Text', [[0, '*.txt']]]] });
  });
});

test(
  'a registered scheme names our command, with its odd characters escaped',
  needsLinuxTools('xdg-mime'),
  async () => {
    using folder = createTemporaryFolder();
    Object.assign(process.env, { XDG_DATA_HOME: folder.path, XDG_CONFIG_HOME: join(folder.path, 'config') });
    const command = ['/bin/sh', '/my apps/$100%"'];
    await registerUrlScheme('sample', { appId: 'app', appName: 'App', iconPath: '/my apps/icon.png', command });
    const handler = execFileSync('xdg-mime', ['query', 'default', 'x-scheme-handler/sample'], { encoding: 'utf8' });
    const entry = readFileSync(join(folder.path, 'applications', handler.trim()), 'utf8');
    assert.ok(entry.includes(String.raw`Exec=/bin/sh "/my apps/\\$100%%\\"" %u`), entry);
    // Where the application is not installed, the desktop finds the icon of its windows only here.
    assert.ok(entry.includes('\nIcon=/my apps/icon.png\n'), entry);
  },
);

test('the languages come from the environment, best first', { skip: process.platform !== 'linux' }, async () => {
  Object.assign(process.env, { LANGUAGE: 'fa:pt_BR', LC_ALL: 'de_DE.UTF-8@euro' });
  assert.deepEqual(await getSystemLanguages(), ['fa', 'pt-BR', 'de-DE']);
  Object.assign(process.env, { LANGUAGE: '', LC_ALL: 'C.UTF-8' });
  assert.match((await getSystemLanguages()).join(), /^[a-z]{2}/);
});
