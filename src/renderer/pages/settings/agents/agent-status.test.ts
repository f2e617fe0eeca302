/*
 * Checks which word an agent's state ends up as and which sentence a failure code gives, both
 * through the real translations, so a changed text fails here too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { i18n } from '../../../base/language/i18n.ts';
import { adviseOn, describeStatus } from './agent-status.ts';

const failure = (code: string) => ({ code, error: 'No' });

// The first two rows differ only in the failure code. The last one shows that a disabled agent is
// called so even while online.
for (const [word, agent] of [
  ['Needs Sign-in', { enabled: true, status: 'offline', last_failure: failure('auth_required') }],
  ['Unavailable', { enabled: true, status: 'offline', last_failure: failure('acp_init_failed') }],
  ['Not Installed', { enabled: true, status: 'missing' }],
  ['Disabled', { enabled: false, status: 'online' }],
] as const) {
  test(`an agent can be called "${word}"`, () => assert.equal(i18n.t(describeStatus(agent).label), word));
}

test('the advice names the missing command, and an unknown code still gives a sentence', () => {
  assert.equal(
    adviseOn({ code: 'bridge_missing', command: 'x-acp' }, 'X'),
    'Install x-acp and retry the connection test.',
  );
  assert.equal(adviseOn({ code: 'novel' }, 'X'), 'X is offline.');
});
