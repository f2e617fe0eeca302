import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findImportFaults } from './imports.ts';

for (const [path, source, isAllowed] of [
  ['src/main/tray/tray.ts', "import { a } from '../../runtime/index.ts';", true],
  ['src/runtime/tray.ts', "import type { A } from '../common/values.ts';", false],
  ['src/kestcore/app.ts', "export * from '../main/main.ts';", false],
  ['src/renderer/a/View.tsx', "await import('../../kestcore/app.ts');", false],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is source text
  ['src/renderer/a/load.ts', 'await import(`../../locales/${code}.json`);', true],
  ['src/common/values.ts', "import 'node:fs';", false],
  ['src/renderer/a/View.tsx', "import locale from 'antd/locale/fa_IR';", false],
  ['src/renderer/base/kit/index.ts', "export { Button } from 'antd';", true],
  ['src/kestcore/app.ts', "import '../../test/support/backend.ts';", false],
  ['src/kestcore/app.test.ts', "import '../../test/support/backend.ts';", true],
] as const) {
  test(`${path} ${isAllowed ? 'may' : 'may not'} say ${source}`, () => {
    assert.equal(findImportFaults(path, source).length, isAllowed ? 0 : 1);
  });
}
