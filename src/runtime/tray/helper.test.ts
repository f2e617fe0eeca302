/*
 * Runs `startTrayHelper` with small Node scripts as helpers, which tests the line protocol without
 * drawing an icon.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTrayHelper } from './helper.ts';

const OPTIONS = { appId: 'app', iconPath: 'app.png', tooltip: 'App' };

test('a helper gets the menu in any code page, reports the choice and ends with its input', async () => {
  // Read as Latin-1, raw UTF-8 would be garbled, so the label matches only if it came as ASCII
  // escapes.
  const helper = `console.log('ready');
    process.stdin.setEncoding('latin1').on('data', (line) => console.log(JSON.parse(line).find((item) => item.label === '退出😀').id));`;
  const tray = await startTrayHelper([process.execPath, '-e', helper], OPTIONS);
  assert.ok(tray);
  await new Promise<void>((onClick) => tray.setMenu([{ label: 'Other' }, { label: '退出😀', onClick }]));
  await tray.stop();
  assert.equal(tray.isShown, false);
});

test('a helper that fails leaves no tray', async () => {
  // The exit comes before "ready".
  assert.equal(await startTrayHelper([process.execPath, '-e', 'process.exit(1)'], OPTIONS), undefined);
});
