/*
 * Checks the parts of the feedback feature that need no rendering: how routes map to modules and
 * ids, and which files the picture list takes. In the route tests, each expected value belongs to
 * the path at the same position.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addPasted, addPicked, type ScreenshotItem } from './dialog/screenshots.ts';
import { getModuleLabelKey } from './modules.ts';
import { getFeedbackModuleForRoute, parseRouteContext } from './route.ts';

/**
 * The content sets the size, which counts in telling files apart: 'x' is one byte, 'xx' two.
 */
const image = (name: string, content = 'x') => new File([content], name, { type: 'image/png' });
const namesOf = (items: ScreenshotItem[]) => items.map(({ file }) => file.name);

test('a route names its module by whole segments, and an unknown module is "Other"', () => {
  const paths = ['/team/7', '/teams', '/settings/pet', '/settings/models', '/guid'];
  const expected = ['agent-team', undefined, 'display-desktop', 'system-settings', undefined];
  assert.deepEqual(paths.map(getFeedbackModuleForRoute), expected);
  assert.equal(getModuleLabelKey('installer-update'), 'settings.bugReportModuleOther');
});

test('the conversation or team of a route is decoded, and a broken address names none', () => {
  // '%E0' is an incomplete UTF-8 sequence, at which decoding throws, and '%20' becomes a blank
  // that is trimmed to nothing.
  const routes = ['#/conversation/a%20b?x=1', '/team/7/members', '/team/%E0', '/team/%20', '/guid'];
  const expected = [{ conversationId: 'a b' }, { teamId: '7' }, undefined, undefined, undefined];
  assert.deepEqual(routes.map(parseRouteContext), expected);
});

test('the list takes three different screenshots, and names those that have no name', () => {
  const now = new Date('2030-01-02T03:04:05.678Z');
  // The second 'a.png' equals the first in name and size and is dropped; 'b.png' finds three files
  // already listed.
  const pasted = addPasted([], [image(''), image('a.png'), image('a.png'), image('a.png', 'xx'), image('b.png')], now);
  assert.deepEqual(namesOf(pasted), ['pasted-screenshot-2030-01-02T03-04-05-678Z-1.png', 'a.png', 'a.png']);
  assert.deepEqual(namesOf(addPicked([], [image('notes.txt'), image('A.JPG')])), ['A.JPG']);
});
