/*
 * Deletes newer built-ins from a browser's globals, so that code under test meets the gaps of an
 * older one. The same function gets there by two ways: as an init script for documents, and as
 * source text put before each worker script, which is read from the installation's page folder.
 * Set it up before the page navigates, since an init script does not touch a document that has
 * already loaded.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { installation } from '../../src/main/base/platform/installation.ts';

/**
 * Makes the browser one of those that `OLDEST_BROWSERS` names: before a page, a frame or a worker runs anything, it loses
 * what at least one of them lacks.
 */
export async function takeNewerAway(page: Page): Promise<void> {
  await page.addInitScript(removeNewer);
  await page.route(/\/assets\/worker-[^/]+\.js$/, (route, request) => {
    const script = readFileSync(join(installation.pageFolder, new URL(request.url()).pathname), 'utf8');
    return route.fulfill({ contentType: 'text/javascript', body: `(${removeNewer})();\n${script}` });
  });
}

/** Runs in the browser, so it brings all that it needs. */
export function removeNewer(): void {
  // Names are looked up on the global and on its prototype alike, so static and instance members
  // share one list.
  const newer = {
    AbortSignal: 'any',
    Array: 'fromAsync',
    ArrayBuffer: 'detached resize transfer transferToFixedLength',
    Blob: 'bytes textStream',
    Document: 'caretPositionFromPoint moveBefore parseHTML parseHTMLUnsafe startViewTransition',
    Element: 'checkVisibility getHTML moveBefore setHTML setHTMLUnsafe',
    Error: 'captureStackTrace isError',
    HTMLElement: 'hidePopover popover showPopover togglePopover',
    Headers: 'getSetCookie',
    Intl: 'DurationFormat Segmenter',
    JSON: 'isRawJSON rawJSON',
    Map: 'getOrInsert getOrInsertComputed groupBy',
    Math: 'f16round sumPrecise',
    Navigator: 'userActivation',
    Object: 'groupBy',
    Promise: 'try withResolvers',
    ReadableStream: 'from values',
    RegExp: 'escape unicodeSets',
    Response: 'bytes',
    Selection: 'direction getComposedRanges',
    Set: 'difference intersection isDisjointFrom isSubsetOf isSupersetOf symmetricDifference union',
    String: 'isWellFormed toWellFormed',
    TextMetrics: 'fontBoundingBoxAscent fontBoundingBoxDescent',
    URL: 'canParse parse',
    URLSearchParams: 'size',
    Uint8Array: 'fromBase64 fromHex setFromBase64 setFromHex toBase64 toHex',
    globalThis:
      'AsyncDisposableStack CloseWatcher DisposableStack Float16Array Highlight Iterator SuppressedError Temporal ' +
      'URLPattern cookieStore navigation requestIdleCallback scheduler trustedTypes',
  };
  // Missing flags turn into the text 'undefined', which has no "v" and passes.
  const refuseFlag = (flags: unknown) => {
    if (String(flags).includes('v')) throw new SyntaxError(`Invalid flags supplied to RegExp constructor '${flags}'`);
  };
  // A proxy keeps `instanceof` and the static members working, and the deletions below pass
  // through it to the real RegExp.
  globalThis.RegExp = new Proxy(RegExp, {
    apply(target, self, [pattern, flags]) {
      refuseFlag(flags);
      return Reflect.apply(target, self, [pattern, flags]);
    },
    construct(target, [pattern, flags], newTarget) {
      refuseFlag(flags);
      return Reflect.construct(target, [pattern, flags], newTarget);
    },
  });
  // Array iterators inherit from the prototype that all built-in iterators share. Deleting the
  // global Iterator alone would leave these helpers callable.
  const iterators = Object.getPrototypeOf(Object.getPrototypeOf([].values()));
  for (const name of 'drop every filter find flatMap forEach map reduce some take toArray'.split(' '))
    Reflect.deleteProperty(iterators, name);
  for (const [owner, names] of Object.entries(newer)) {
    const holder = Reflect.get(globalThis, owner);
    for (const name of names.split(' ')) {
      // Workers lack globals such as Document, and Math or JSON have no prototype, hence both
      // conditions.
      if (holder) Reflect.deleteProperty(holder, name);
      if (holder?.prototype) Reflect.deleteProperty(holder.prototype, name);
    }
  }
}
