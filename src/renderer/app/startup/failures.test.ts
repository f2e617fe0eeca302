/*
 * Checks the dialog kinds and failure descriptions against the real translations, so a renamed
 * section or a changed text fails here as well as a change in the code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { i18n } from '../../base/language/i18n.ts';
import { describeFailure, isFatalBackendStartupReason, STARTUP_DIALOG_KINDS, STARTUP_TEXTS } from './failures.ts';

const translate = (key: string, values: Record<string, string>) => i18n.t(key, values);

test('every kind of dialog has its texts', () => {
  for (const { section, hasHint } of Object.values(STARTUP_DIALOG_KINDS)) {
    // The hint is demanded just of the kinds that show one.
    for (const name of ['title', 'description', ...(hasHint ? ['diagnosticsHint'] : [])]) {
      assert.ok(i18n.exists(`${STARTUP_TEXTS}.${section}.${name}`), `${section}.${name}`);
    }
  }
});

test('a slow start and unknown reasons are not fatal', () => {
  // `toString` is inherited by ordinary objects, so a lookup that is not limited to own keys would
  // take it for a reason.
  for (const reason of ['backend_startup_pending_slow', 'toString']) assert.ok(!isFatalBackendStartupReason(reason));
});

test('the description names the facts of the failure, and leaves no gap where one is missing', () => {
  const newer = { reason: 'backend_database_newer_than_app' } as const;
  assert.match(describeFailure({ ...newer, appVersion: '1.4.0' }, translate).description, /\(v1\.4\.0\)/);
  // Without a version the plain description is used, not one with empty brackets.
  assert.doesNotMatch(describeFailure(newer, translate).description, /\(v/);

  const runtime = { reason: 'backend_incompatible_runtime' } as const;
  const { detail } = describeFailure({ ...runtime, requiredVersions: ['2.28', '2.34'] }, translate);
  assert.equal(detail, 'Required runtime symbols: GLIBC_2.28, GLIBC_2.34');
  // An empty list counts like a missing one.
  assert.equal(describeFailure({ ...runtime, requiredVersions: [] }, translate).detail, undefined);

  // No architectures are given, so the defaults x64 and arm64 fill the text.
  const { description } = describeFailure({ reason: 'backend_package_architecture_mismatch' }, translate);
  assert.match(description, /for x64, but this Mac is arm64\..* the arm64 package/);
});
