/*
 * Replays short lists of events through the reducer and checks the state they end in. Each case
 * starts from a fresh state at version 2.2.0 and names only the fields it is about. The effects
 * that the reducer returns are dropped, so they are not covered here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { InstallerLastFailureMarker } from '../../../common/records/update.ts';
import { createUpdateModalState, type UpdateEvent, type UpdateModalState, updateModalReducer } from './state.ts';

/**
 * The reducer passes the marker on without reading its fields, so short dummy texts are enough.
 */
const marker: InstallerLastFailureMarker = {
  schemaVersion: 1,
  kind: 'app-cannot-be-closed',
  phase: 'customCheckAppRunning',
  silent: true,
  updated: true,
  retryCount: 3,
  instDir: 'a',
  logPath: 'b',
  at: 'c',
};
/**
 * With a total of 100 the bytes equal the percentage, which keeps the expected values easy to work
 * out: completing `at(99)` gives `at(100)`.
 */
const at = (percent: number) => ({ percent, transferred: percent, total: 100, speed: '' });
const offer: UpdateEvent = { type: 'autoStatusAvailable', version: '2.3.0', releaseNotes: 'Faster' };
/**
 * The second event sets the active task; without it `autoProgress` and `autoDownloaded` would be
 * ignored.
 */
const downloading: UpdateEvent[] = [offer, { type: 'autoDownloadStarted' }];
/**
 * The host answers with another id than the one asked for, so later progress counts only under
 * `joined`.
 */
const byHand: UpdateEvent[] = [
  { type: 'manualDownloadStarted', downloadId: 'asked' },
  { type: 'manualDownloadReady', downloadId: 'joined', filePath: '/App.deb' },
];
const failure: UpdateEvent = { type: 'autoError', message: 'No' };

/**
 * Each entry holds a name, the events in order and the expected part of the state. Comparison is
 * strict, so a key expected as undefined must be present in the state and not merely missing.
 */
const CASES: [string, UpdateEvent[], Partial<UpdateModalState>][] = [
  ['a background error leaves an offer alone', [offer, failure], { status: 'available' }],
  [
    'an error does not bring a dismissed card back',
    [...downloading, { type: 'dismissRequested' }, failure],
    { status: 'error', visible: false },
  ],
  ['only a download can be minimised', [offer, { type: 'minimizeRequested' }], { presentation: 'card' }],
  [
    'the ring stays through the end of the download',
    [...downloading, { type: 'minimizeRequested' }, { type: 'autoDownloaded' }],
    { status: 'downloaded', presentation: 'mini' },
  ],
  [
    'the percent never falls',
    [...downloading, { type: 'autoProgress', progress: at(34) }, { type: 'autoProgress', progress: at(30) }],
    { progress: { ...at(30), percent: 34 } },
  ],
  ['"downloaded" without a task is left to the restore', [{ type: 'autoDownloaded' }], { status: 'idle' }],
  [
    'a manual download follows the id that the host answered',
    [
      ...byHand,
      { type: 'manualProgress', downloadId: 'asked', status: 'cancelled', progress: at(0) },
      { type: 'manualProgress', downloadId: 'joined', status: 'completed', progress: at(99) },
    ],
    { status: 'downloaded', progress: at(100), downloadPath: '/App.deb' },
  ],
  [
    'the file of a cancelled manual download is not taken for the automatic one',
    [...byHand, { type: 'cancelDownloadRequested' }, ...downloading, { type: 'autoDownloaded' }],
    { downloadPath: '' },
  ],
  [
    "the offer's notes outlive a failed look at the release",
    [offer, { type: 'manualReleaseInfoFailed' }],
    { releaseNotesStatus: 'loaded' },
  ],
  [
    'a marker waits while an update is under way',
    [...downloading, { type: 'installerLastFailureConsumed', marker }],
    { status: 'downloading' },
  ],
  [
    'a marker that waited takes the place of an error',
    [...downloading, { type: 'installerLastFailureConsumed', marker }, failure],
    { status: 'installer-last-failure', installerLastFailure: marker },
  ],
  [
    'a restored download takes the place of a marker',
    [
      { type: 'installerLastFailureConsumed', marker },
      { type: 'autoDownloadedRestored', version: '2.3.0' },
    ],
    { status: 'downloaded', installerLastFailure: undefined },
  ],
];

for (const [name, events, expected] of CASES) {
  test(name, () => {
    // Each event sees the state that the one before it left, so the order within a case matters.
    const state = events.reduce(
      (last, event) => updateModalReducer(last, event).state,
      createUpdateModalState('2.2.0'),
    );
    // Laying the expected fields over the actual state makes all other fields equal to themselves,
    // so only the named ones can fail.
    assert.deepEqual(state, { ...state, ...expected });
  });
}
