/*
 * Runs texts as typed into an address bar through normalizeBrowserInput and compares each result
 * strictly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeBrowserInput } from './address.ts';

// A name that merely begins with localhost gets https, and a space after a host makes the whole
// text a search.
for (const [typed, loaded] of [
  [' example.org:8080/a?b ', 'https://example.org:8080/a?b'],
  ['localhost:3000', 'http://localhost:3000'],
  ['127.0.0.1/a', 'http://127.0.0.1/a'],
  ['[::1]:3000', 'http://[::1]:3000'],
  ['localhost.example.org', 'https://localhost.example.org'],
  ['10.0.0.1', 'https://10.0.0.1'],
  ['view-source:example.org', 'view-source:example.org'],
  ['example.org prices', 'https://www.bing.com/search?q=example.org%20prices'],
  [' ', undefined],
] as const) {
  test(`"${typed}" loads ${loaded}`, () => assert.equal(normalizeBrowserInput(typed), loaded));
}
