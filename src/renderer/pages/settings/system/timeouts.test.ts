import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_IDLE_TIMEOUT, clampTimeout, PREVIEW_SIZE_LIMIT } from './timeouts.ts';

for (const { name, timeout, typed, stored } of [
  { name: 'half a megabyte more is taken as it is', timeout: PREVIEW_SIZE_LIMIT, typed: 1.5, stored: 1.5 },
  { name: 'minutes between two steps are taken as they are', timeout: AGENT_IDLE_TIMEOUT, typed: 7, stored: 7 },
  { name: 'an emptied field stands for the usual value', timeout: AGENT_IDLE_TIMEOUT, typed: null, stored: 5 },
]) {
  test(name, () => assert.equal(clampTimeout(timeout, typed), stored));
}
