import assert from 'node:assert/strict';
import { posix } from 'node:path';
import { test } from 'node:test';
import { findImportFaults } from './imports.ts';

for (const [path, source, isAllowed] of [
  ['src/main/desktop/tray/icon.ts', "import { a } from '../../../runtime/index.ts';", true],
  ['src/runtime/tray.ts', "import type { A } from '../common/values.ts';", false],
  ['src/kestcore/app.ts', "export * from '../main/main.ts';", false],
  ['src/renderer/base/a/View.tsx', "await import('../../../kestcore/app.ts');", false],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: it is source text
  ['src/renderer/base/a/load.ts', 'await import(`../../../locales/${code}.json`);', true],
  ['src/common/values.ts', "import 'node:fs';", false],
  ['src/renderer/base/a/View.tsx', "import locale from 'antd/locale/fa_IR';", false],
  ['src/renderer/base/kit/index.ts', "export { Button } from 'antd';", true],
  ['src/kestcore/app.ts', "import '../../test/support/backend.ts';", false],
  ['src/kestcore/app.test.ts', "import '../../test/support/backend.ts';", true],
] as const) {
  test(`${path} ${isAllowed ? 'may' : 'may not'} say ${source}`, () => {
    assert.equal(findImportFaults({ [path]: source }).length, isAllowed ? 0 : 1);
  });
}

/** Sources for imports written as "from > to", with paths inside one process. */
function writeSources(process: string, imports: readonly string[]): Record<string, string> {
  const sources: Record<string, string> = {};
  for (const [from = '', to = ''] of imports.map((line) => line.split(' > '))) {
    const specifier = `./${posix.relative(posix.dirname(from), to)}`;
    sources[`src/${process}/${from}`] = from.endsWith('.css')
      ? `.a { composes: b from '${specifier}'; }`
      : `import type { A } from '${specifier}';`;
  }
  return sources;
}

for (const [process, imports, advice] of [
  ['renderer', ['main.tsx > app/a/x.ts', 'app/a/x.ts > pages/b/x.ts', 'pages/b/x.ts > base/c/x.ts'], undefined],
  ['renderer', ['features/a/x.ts > features/b/x.ts', 'features/b/one/x.ts > features/b/two/x.ts'], undefined],
  ['renderer', ['state/a/x.ts > features/b/x.ts'], /features stands above state; move/],
  ['renderer', ['state/a/x.test.ts > features/b/x.ts'], /features stands above state/],
  ['renderer', ['base/a/x.css > pages/b/x.css'], /pages stands above base/],
  ['renderer', ['app/a/x.ts > main.tsx'], /the entry stands above app/],
  ['renderer', ['pages/a/x.ts > pages/b/x.ts'], /never imports another page; move/],
  ['renderer', ['pages/a/x.ts > features/a/parts/x.ts'], /features\/a are private; use/],
  ['renderer', ['utils/x.ts > base/a/x.ts'], /stands in no tier: move/],
  ['renderer', ['base/a/x.ts > base/b/x.ts', 'base/b/y.ts > base/c/x.ts', 'base/c/y.ts > base/a/y.ts'], /^Folders/],
  ['kestcore', ['data/start.ts > data/a/x.ts', 'drivers/a/x.ts > running/b/turn/x.ts'], undefined],
  ['kestcore', ['data/a/x.ts > running/b/x.ts'], /running stands above data/],
  ['kestcore', ['data/a/x.ts > data/b/x.ts', 'data/b/y.ts > data/a/y.ts'], /^Folders/],
  ['main', ['main.ts > modes/x.ts', 'modes/x.ts > desktop/a/x.ts', 'services/a/x.ts > base/b/deep/x.ts'], undefined],
  ['main', ['backend/a/x.ts > services/b/x.ts'], /services stands above backend; move/],
  ['main', ['base/a/x.ts > base/b/x.ts', 'base/b/deep/y.ts > base/a/y.ts'], /^Folders.*move what they share/],
  ['common', ['a/x.ts > a/y.ts', 'a/y.ts > a/x.ts'], /^Files.*move what they share/],
] as const) {
  test(`${process} ${advice ? 'refuses' : 'allows'} ${imports.join(', ')}`, () => {
    const faults = findImportFaults(writeSources(process, imports));
    assert.equal(faults.length, advice ? 1 : 0, faults.join('\n'));
    assert.match(faults.join(), advice ?? /^$/);
  });
}
